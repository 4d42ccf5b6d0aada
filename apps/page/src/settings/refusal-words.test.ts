/*
 * Runs explainRefusal over a listed code, a refused run mode, a code without an entry and a plain
 * error; the last two must come out in their own words.
 */
import { RUN_MODE_REASONS } from "@tidewell/types/run-mode-reasons.ts";
import { expect, it } from "vitest";
import { Refusal } from "../server/request.ts";
import { explainRefusal } from "./refusal-words.ts";

it.each([
  [
    new Refusal(400, "invalid_command_name", "Command name must be alphanumeric with _ or -"),
    /^Use letters, digits/,
  ],
  [new Refusal(409, "workspace_run_mode_unsupported", RUN_MODE_REASONS.deny), /own settings/],
  [new Refusal(507, "disk_full", "The disk is full."), /^The disk is full\.$/],
  [new Error("Write the whole address."), /^Write the whole address\.$/],
])("%s", (error, words) => {
  expect(explainRefusal(error)).toMatch(words);
});
