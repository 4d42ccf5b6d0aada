/*
 * Runs the secure storage against a fake `secret-tool`, a shell script put first on the PATH. The
 * script keeps its secret in a plain file, and changing the store's state rewrites the script but
 * leaves that file alone. So a test can seal with one storage, shut the store, and see what a new
 * storage does with the same key. Boxes get prepared answers and are collected for counting.
 */
import { chmod, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import type { MessageBox } from "./dialogs.ts";
import { createSecureStorage } from "./secure-storage.ts";

let folder: string;
let secret: string;
let sealedFile: string;
let asked: MessageBox[];

beforeEach(async () => {
  folder = await temporaryFolder();
  secret = join(folder, "secret");
  sealedFile = join(folder, "sealed.bin");
  asked = [];
  // Comes last, as the script has the path of the secret written into it. No secret exists yet: a
  // lookup fails, while a search succeeds and prints nothing.
  await passwordStore("open");
});

afterEach(() => void vi.unstubAllEnvs());

/**
 * Fakes a password store as `secret-tool` shows it. A store that stays closed finds no secret, and reports no error.
 */
async function passwordStore(state: "open" | "closed" | "silent" | "missing"): Promise<void> {
  const bin = join(folder, "bin");
  await mkdir(bin, { recursive: true });
  const script = {
    open: `case "$1" in
      lookup) cat '${secret}' 2>/dev/null || exit 1;;
      search) [ ! -e '${secret}' ] || printf '[/1]\\nsecret = %s\\n' "$(cat '${secret}')";;
      store) cat > '${secret}';;
    esac`,
    closed: `case "$1" in
      lookup) exit 1;;
      search) [ ! -e '${secret}' ] || printf '[/1]\\nlabel = key\\n';;
      store) cat > '${secret}';;
    esac`,
    // Killed, as the real tool is when its time is over.
    silent: `[ "$1" = store ] && cat > '${secret}'; kill $$; sleep 5`,
    missing: "echo 'Cannot autolaunch D-Bus' >&2; exit 1",
  }[state];
  await writeFile(join(bin, "secret-tool"), `#!/bin/sh\n${script}\n`);
  await chmod(join(bin, "secret-tool"), 0o755);
  // The rest of the PATH stays, because the script itself needs `cat`.
  vi.stubEnv("PATH", `${bin}${delimiter}${process.env.PATH}`);
}

/** Makes a storage. `answers` are the buttons that the person presses, each with what happens to the store before. */
function storage(...answers: [string, (() => Promise<void>)?][]) {
  return createSecureStorage({
    application: "Test",
    hasDisplay: true,
    sealedFiles: [sealedFile],
    messageBox: async (box) => {
      asked.push(box);
      // Once the answers run out, each further box gets "Not now", and still counts in `asked`.
      const [button, before] = answers.shift() ?? ["Not now"];
      await before?.();
      return (box.buttons ?? []).indexOf(button);
    },
  });
}

it("keeps secrets under the password store's key", async () => {
  const sealed = await storage().encrypt("the key");
  expect(sealed.includes("the key")).toBe(false);
  expect(await storage().decrypt(sealed)).toBe("the key");
  // Flips the lowest bit of the last byte, so one changed bit must be enough to fail.
  sealed[sealed.length - 1] = (sealed.at(-1) ?? 0) ^ 1;
  await expect(storage().decrypt(sealed)).rejects.toThrow();
  expect(asked).toEqual([]);
});

it.each(["closed", "silent"] as const)("never takes a %s store for an empty one", async (state) => {
  const sealed = await storage().encrypt("the sign-in");
  const key = await readFile(secret, "utf8");
  await passwordStore(state);
  const open = () => passwordStore("open");
  expect(await storage(["Not now"]).available()).toBe(false);
  // The fake would overwrite the file on `store` even in these states, so an equal key shows that
  // none was written.
  expect(await readFile(secret, "utf8")).toBe(key);
  // The first press changes nothing, so a second box must follow. With the one before, that makes
  // three.
  expect(await storage(["Try again"], ["Try again", open]).decrypt(sealed)).toBe("the sign-in");
  expect(asked).toHaveLength(3);

  await passwordStore(state);
  const later = storage(["Not now"]);
  await expect(later.decrypt(sealed)).rejects.toThrow("key to your sign-ins");
  await expect(later.decrypt(sealed)).rejects.toThrow("key to your sign-ins");
  // The person was asked only once. The key is found all the same after the store was opened for another reason.
  expect(asked).toHaveLength(4);
  await open();
  expect(await later.decrypt(sealed)).toBe("the sign-in");
});

it("makes a new key beside sealed files only when the person gives them up", async () => {
  await storage().encrypt("x");
  await writeFile(sealedFile, "");
  await rm(secret);
  expect(await storage(["Not now"]).available()).toBe(false);
  await expect(readFile(secret)).rejects.toThrow("ENOENT");
  expect(await storage(["Sign in anew"]).available()).toBe(true);
  expect(await readFile(secret, "utf8")).toHaveLength(44);
});

it("asks nobody where there is no password store, and takes one that is installed later", async () => {
  await passwordStore("missing");
  const running = storage();
  expect(await running.available()).toBe(false);
  await passwordStore("open");
  // The same storage is asked again, so an earlier failure must not stick.
  expect(await running.available()).toBe(true);
  expect(asked).toEqual([]);
});
