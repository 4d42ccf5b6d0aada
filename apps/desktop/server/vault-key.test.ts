/*
 * Runs the vault key provider against a fake secure storage and a key file in a temporary folder.
 * The first test goes from creating a key through reading it back to replacing it when the storage
 * can no longer decrypt it. The second follows a refusal by the storage and the retry after it. A
 * new provider stands for a new start of the app, as a provider keeps its key only in memory and
 * must otherwise read the file.
 */
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { createDesktopVaultKeyProvider } from "./vault-key.ts";

/** Stands for the secure storage. `seal` is a number in place of the system's key. */
function storage(seal: number) {
  // XOR undoes itself, so one function both seals and opens. With another seal the text stays
  // garbled: sealed with 7 and opened with 9, "s" comes out as "}", the prefix doesn't match, and
  // decrypt throws.
  const flip = (data: Uint8Array) => Buffer.from(data.map((byte) => byte ^ seal));
  return {
    available: vi.fn(async () => true),
    encrypt: async (text: string) => flip(Buffer.from(`sealed:${text}`)),
    decrypt: async (data: Uint8Array) => {
      const [, text] = /^sealed:(.*)$/.exec(flip(data).toString()) ?? [];
      if (text === undefined) throw new Error("wrong key");
      return text;
    },
  };
}

it("gives the same key after every start, and a new one when the old can't be read", async () => {
  const folder = await temporaryFolder();
  const filePath = join(folder, "key.bin");
  const provider = (seal: number) =>
    createDesktopVaultKeyProvider({ filePath, loadSafeStorage: () => storage(seal) });
  const key = await provider(7)();
  expect(key).toHaveLength(32);
  expect((await stat(filePath)).mode & 0o777).toBe(0o600);
  const sealed = await readFile(filePath);
  expect(await provider(7)()).toEqual(key);

  const other = await provider(9)();
  expect(other).not.toEqual(key);
  expect(await provider(9)()).toEqual(other);
  // The unreadable file must survive under a backup name with its bytes unchanged, since an
  // unlocked storage might still open it later.
  const backup = (await readdir(folder)).find((name) => /^key\.bin\.tidewell-backup-\d{14}$/.test(name));
  expect(await readFile(join(folder, backup ?? "none"))).toEqual(sealed);
});

it("stores nothing without secure storage, and tries again at the next call", async () => {
  const folder = await temporaryFolder();
  const safe = storage(7);
  // The two refusals are used up by the first Linux call and the Mac call. After them the mock
  // falls back to true.
  safe.available.mockResolvedValueOnce(false).mockResolvedValueOnce(false);
  const loadSafeStorage = vi.fn(() => safe);
  const options = { filePath: join(folder, "key.bin"), loadSafeStorage };
  const linux = createDesktopVaultKeyProvider({ ...options, platform: "linux" });
  expect(loadSafeStorage).not.toHaveBeenCalled();
  await expect(linux()).rejects.toThrow("A secure Linux password store is required");
  const mac = createDesktopVaultKeyProvider({ ...options, platform: "darwin" });
  await expect(mac()).rejects.toThrow("Operating-system secure storage is unavailable");
  expect(await readdir(folder)).toEqual([]);
  // The provider forgets a failed attempt, so this call starts afresh. Both calls share one
  // promise, hence the same object and not two competing keys.
  const [first, second] = await Promise.all([linux(), linux()]);
  expect(first).toBe(second);
});
