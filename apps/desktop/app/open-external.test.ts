/*
 * Checks the three ways an address can go: to the host's opener, to `rundll32` after a failure on
 * Windows, or into the capture file. `setUp` fakes the opener and the process starter, so no
 * program is started and the tests can tell from the recorded calls which way was taken. Only the
 * capture file is real, in a temporary folder.
 */
import { mkdtemp, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import {
  EXTERNAL_OPEN_CAPTURE_FILENAME,
  type ExternalOpenOptions,
  openExternalUrl,
} from "./open-external.ts";

/**
 * Both variables are needed, and the app must not be packaged; otherwise addresses are really
 * opened.
 */
const CAPTURE = { TIDEWELL_DEV_MODE: "1", TIDEWELL_EVAL_CAPTURE_EXTERNAL_OPENS: "1" };
const URL_TEXT = "https://example.org/a";

beforeEach(() => void vi.spyOn(console, "error").mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

function setUp(openExternal: () => Promise<void>, options: Partial<ExternalOpenOptions> = {}) {
  // Has just the two methods that the fallback calls on its child process.
  const spawnProcess = vi.fn().mockReturnValue({ on: () => {}, unref: () => {} });
  const open = vi.fn(openExternal);
  const host = {
    isPackaged: false,
    userData: (): string => {
      throw new Error("no profile");
    },
    openExternal: open,
  };
  // The options come last, so a case can replace the empty environment and the platform.
  const run = (url = URL_TEXT) =>
    openExternalUrl(url, { host, env: {}, platform: "linux", spawnProcess, ...options });
  return { run, open, spawnProcess, host };
}

describe("opening an address outside", () => {
  it("tells whether it worked, and doesn't wait for ever", async () => {
    const opened = setUp(async () => {});
    expect(await opened.run()).toEqual({ ok: true });
    expect(opened.open).toHaveBeenCalledWith(URL_TEXT);
    const refused = setUp(() => Promise.reject(new Error("blocked")), { platform: "darwin" });
    expect(await refused.run()).toEqual({ ok: false, error: "blocked" });
    expect(refused.spawnProcess).not.toHaveBeenCalled();
    // This promise never settles, so only the deadline of 1 ms can end the run.
    const hanging = setUp(() => new Promise(() => {}), { timeoutMs: 1 });
    expect(await hanging.run()).toEqual({ ok: false, error: "timed out after 1ms" });
  });

  it("tries another way on Windows, unless the failure is simulated", async () => {
    const broken = setUp(() => Promise.reject(new Error("association broken")), { platform: "win32" });
    // The answer stays a failure even though the fallback was started: nothing tells whether that
    // one worked.
    expect(await broken.run()).toEqual({ ok: false, error: "association broken" });
    expect(broken.spawnProcess.mock.calls).toEqual([
      ["rundll32", ["url.dll,FileProtocolHandler", URL_TEXT], { detached: true, stdio: "ignore" }],
    ]);
    const simulated = setUp(async () => {}, {
      platform: "win32",
      env: { TIDEWELL_SIMULATE_OPEN_EXTERNAL_FAILURE: "1" },
    });
    // The simulated failure returns before the opener is tried, so the fallback isn't reached
    // either, even on Windows.
    expect(await simulated.run()).toEqual({ ok: false, error: "simulated failure" });
    expect([simulated.open, simulated.spawnProcess].flatMap((fake) => fake.mock.calls)).toEqual([]);
  });

  it("writes addresses down in evaluation runs of development builds, and opens nothing", async () => {
    const folder = await mkdtemp(join(tmpdir(), "tidewell-capture-"));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    // On Windows a failed run would normally start `rundll32`, so this platform also proves that
    // capturing holds the fallback back.
    const { run, open, spawnProcess, host } = setUp(async () => {}, { env: CAPTURE, platform: "win32" });
    // Without a profile's folder to write to, the run fails rather than opening something.
    expect(await run()).toEqual({ ok: false, error: "no profile" });
    host.userData = () => folder;
    // The quotes and the line break must be escaped, or this address would take more than one line
    // of the file.
    const odd = 'mailto:a@b.example?subject="\n"';
    expect([await run(), await run(odd)]).toEqual([{ ok: true }, { ok: true }]);
    const file = join(folder, EXTERNAL_OPEN_CAPTURE_FILENAME);
    expect(await readFile(file, "utf8")).toBe(`${JSON.stringify(URL_TEXT)}\n${JSON.stringify(odd)}\n`);
    // The mask drops the file type and leaves the permission bits: only the owner may read and
    // write.
    expect((await stat(file)).mode & 0o777).toBe(0o600);
    expect([open, spawnProcess].flatMap((fake) => fake.mock.calls)).toEqual([]);
    // `isPackaged` is read on each call. Once it is true, the same environment no longer captures,
    // and the opener gets its first call.
    host.isPackaged = true;
    await run();
    expect(open).toHaveBeenCalledOnce();
  });
});
