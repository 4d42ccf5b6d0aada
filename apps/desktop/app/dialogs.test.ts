/*
 * Runs the three choosers against a fake desk that records each request and gives a preset answer,
 * first with a path and then with null.
 */
import { expect, it } from "vitest";
import type { OpenDialog, SaveDialog } from "../shell/index.ts";
import { pickDirectory, pickFile, saveFile } from "./dialogs.ts";

it("opens the system's choosers and answers one path, a list, or null", async () => {
  const asked: unknown[] = [];
  let answer: string[] | null = ["/a"];
  const desk = {
    openDialog: async (dialog: OpenDialog) => {
      asked.push(dialog);
      return answer;
    },
    saveDialog: async (dialog: SaveDialog) => {
      asked.push(dialog);
      return answer?.[0] ?? null;
    },
  };
  const filters = [{ name: "Text", extensions: ["txt"] }];
  expect(await pickDirectory(desk, { title: "Choose", defaultPath: "/home" })).toBe("/a");
  // The plain string is not a filter object and is dropped from the request; one chosen path still
  // comes back as a list.
  expect(await pickFile(desk, { filters: [...filters, "no filter"], multiple: true })).toEqual(["/a"]);
  expect(await saveFile(desk, { filters })).toBe("/a");
  // The save request has no "multiple" key, as only the open dialogs add one.
  expect(asked).toEqual([
    { title: "Choose", defaultPath: "/home", directories: true, multiple: false },
    { filters, multiple: true },
    { filters },
  ]);
  answer = null;
  expect(await pickFile(desk, { multiple: true })).toBeNull();
  // Without options nothing is preset, and "multiple" counts as false.
  expect(await pickDirectory(desk, undefined)).toBeNull();
  expect(await saveFile(desk, undefined)).toBeNull();
});
