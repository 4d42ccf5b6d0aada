import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { createFolderConsent } from "./folder-consent.ts";

const [OPEN, CANCEL] = [0, 1];
const messageBox = vi.fn();
let folder: string;
let filePath: string;
const consent = () => createFolderConsent({ desk: { messageBox }, filePath });
const bringCode = async (count = 1) => {
  await mkdir(join(folder, ".opencode/tools"), { recursive: true });
  for (let index = 0; index < count; index++)
    await writeFile(join(folder, `.opencode/tools/${index}.ts`), "");
};

beforeEach(async () => {
  messageBox.mockReset();
  folder = await temporaryFolder();
  filePath = join(await temporaryFolder(), "trusted.json");
});

it("asks about a known folder once code has come into it, until the person trusts it", async () => {
  const first = consent();
  expect(await first.mayOpen(folder)).toBe(true);
  expect(await first.mayServe(folder, { isChosen: true })).toBe(true);
  expect(messageBox).not.toHaveBeenCalled();

  await bringCode();
  messageBox.mockResolvedValueOnce(CANCEL);
  expect(await first.mayServe(folder, { isChosen: false })).toBe(false);
  expect(await first.mayServe(folder, { isChosen: false })).toBe(false);
  expect(messageBox).toHaveBeenCalledTimes(1);
  messageBox.mockResolvedValueOnce(OPEN);
  expect(await first.mayServe(folder, { isChosen: true })).toBe(true);
  expect(await consent().mayServe(folder, { isChosen: true })).toBe(true);
  expect(messageBox).toHaveBeenCalledTimes(2);
});

it("shows one box at a time, and says how much more there is than it shows", async () => {
  await bringCode(20);
  let open = 0;
  messageBox.mockImplementation(async ({ detail }) => {
    expect(++open).toBe(1);
    expect(detail).toContain("… and 5 more");
    await new Promise((resolve) => setImmediate(resolve));
    open -= 1;
    return CANCEL;
  });
  const { mayOpen } = consent();
  expect(await Promise.all([mayOpen(folder), mayOpen(folder)])).toEqual([false, false]);
});
