/*
 * Feeds both readers of the engine's refusals, one for answer bodies and one for printed output,
 * with samples that quote a key. The expected file and place hold no quoted value, so a reader
 * that let one through would fail.
 */
import { expect, it } from "vitest";
import { readRefusedSettings, readRefusedSettingsInOutput } from "./refused-settings.ts";

const path = "/my files/opencode.json";
const QUOTED =
  '\n--- JSONC Input ---\n{"apiKey": "sk-1", no\n--- Errors ---\nInvalidSymbol at line 1, column 20\n';
/**
 * The repeated key is named once, so these three issues give "color, plugin.0".
 */
const issues = [["color"], ["color"], ["plugin", 0]].map((keys) => ({ path: keys, message: 'got "sk-1"' }));

it.each([
  [{ name: "ConfigInvalidError", data: { path, issues } }, "color, plugin.0"],
  [{ name: "ConfigInvalidError", data: { path, message: "bad file reference" } }, ""],
  [{ name: "ConfigJsonError", data: { path, message: QUOTED } }, "line 1"],
  [
    { name: "ConfigJsonError", data: { path, message: QUOTED.replace('{"', '{\n<<<<<<< HEAD\n"') } },
    "merge conflict at line 2",
  ],
  [{ name: "BadRequest", data: { path } }, undefined],
  [null, undefined],
])("names file and place of an answer, and no value: %j", (body, place) => {
  const refused = readRefusedSettings(body);
  // `keys` isn't compared here; a body that is no refusal stays undefined.
  expect(refused && [refused.file, refused.place]).toEqual(place === undefined ? undefined : [path, place]);
});

it.each([
  [
    `Error: Configuration is invalid at ${path}\n↳ Expected an action, got "sk-1" permission.bash\n`,
    "permission.bash",
  ],
  [`Error: Configuration is invalid at ${path}: bad file reference: "{file:./no}"\n`, ""],
  [`Error: Config file at ${path} is not valid JSON(C): ${QUOTED}`, "line 1"],
  ["Error: listen EADDRINUSE", undefined],
])("and of an engine's last words: %j", (output, place) => {
  expect(readRefusedSettingsInOutput(output)).toEqual(
    place === undefined ? undefined : { file: path, place, keys: [] },
  );
});
