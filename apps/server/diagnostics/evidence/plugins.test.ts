import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";
import { createDiagnosticTextGate } from "../text-safety.ts";
import { hasLostFile, inspectPlugins, pluginLabel } from "./plugins.ts";

const HIDDEN = "[redacted-sensitive-label]";
const OWN = "/app/opencode-plugins/tidewell-extensions-preview.js";

it("names a plugin without its version, folder, host or credentials", () => {
  const cases: [string, string | null][] = [
    ["@scope/name@1.2.3", "@scope/name"],
    ["plain@1.2.3", "plain"],
    ["plain", "plain"],
    [" ", null],
    [OWN, "tidewell-extensions-preview"],
    ["C:\\plugins\\one.two.js", "one.two"],
    [`file://${OWN}`, "tidewell-extensions-preview"],
    ["https://me:pass@host.example/a/signed-plugin.js?sig=1#part", "signed-plugin"],
    ["//host.example/a/other%20one.js", "other one"],
    ...["https://[", "data:text/javascript,x", "mailto:a@b.example", "https://h.example/a/"].map(
      (spec): [string, string] => [spec, HIDDEN],
    ),
    ["https://h.example/%zz.js", HIDDEN],
    ["token=abc", HIDDEN],
  ];
  const gate = createDiagnosticTextGate();
  expect(cases.map(([spec]) => [spec, pluginLabel(spec, gate)])).toEqual(cases);
});

it("misses the file of a plugin, but nothing of a package", async () => {
  const { url } = import.meta;
  expect(await hasLostFile([url, fileURLToPath(url), "@scope/name", "https://h.example/a.js"])).toBe(false);
  expect(await hasLostFile([`${url}.gone`])).toBe(true);
  expect(await hasLostFile([fileURLToPath(`${url}.gone`)])).toBe(true);
});

it("knows the Connect plugin by its place, not by its name", () => {
  const inspect = (spec: string) => inspectPlugins([spec, spec], ["other", OWN], createDiagnosticTextGate());
  const labels = ["tidewell-extensions-preview"];
  expect(inspect(`file://${OWN}`)).toEqual({ labels, hasConnectPlugin: true });
  expect(inspect("https://h.example/tidewell-extensions-preview.js")).toEqual({
    labels,
    hasConnectPlugin: false,
  });
});
