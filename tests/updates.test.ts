// An installed copy of the app: from its package to the next version and back.
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { copyFile, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { readReleaseManifest } from "../apps/desktop/shell/release-manifest.ts";
import type { BrowserPage } from "./support/browser.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const DATE = "2026-09-01T00:00:00.000Z";

/** Makes the single file of a version, which finds its releases at this cloud. */
async function packageVersion(version: string, cloud: DevCloud, out: string): Promise<string> {
  const options = ["--version", version, "--release-origin", String(cloud.tlsOrigin), "--out", out];
  const { stdout } = await promisify(execFile)(process.execPath, ["scripts/package.mjs", ...options]);
  return stdout.trim().split("\n").at(-1) ?? "";
}

const shows = (page: BrowserPage, text: string) =>
  until(() => page.evaluate(`document.body?.innerText.includes(${JSON.stringify(text)})`));

const click = (page: BrowserPage, name: string) =>
  until(() =>
    page.evaluate(`(() => {
      const isCalled = (button) => button.innerText.trim() === ${JSON.stringify(name)};
      const button = [...document.querySelectorAll("button")].find(isCalled);
      button?.click();
      return button !== undefined;
    })()`),
  );

/** Calls a member of the page's bridge, and returns the answer. */
async function ask(desktop: Desktop, call: string): Promise<unknown> {
  const page = await desktop.page();
  await page.evaluate(`globalThis.answer = undefined; __TIDEWELL_DESKTOP__.${call}.then(
    (value) => { globalThis.answer = { value }; }, (error) => { globalThis.answer = { error: String(error) }; })`);
  return until(() => page.evaluate("globalThis.answer"));
}

test("an installed copy becomes the next version and goes back, with its conversations", async () => {
  const folder = await temporaryFolder();
  const cloud = await startCloud({
    tls: { dir: join(folder, "tls") },
    state: { releases: { "1.0.4": null, "1.0.3": null } },
  });
  const [old, next] = await Promise.all([
    packageVersion("1.0.0", cloud, join(folder, "old")),
    packageVersion("1.0.1", cloud, join(folder, "next")),
  ]);
  const manifest = readReleaseManifest(
    await readFile(join(folder, "old/latest-linux.yml"), "utf8"),
    "",
    process.arch,
  );
  const list = JSON.parse(await readFile(join(folder, "old/velmora-releases.json"), "utf8"));
  expect(list.releases).toMatchObject([{ version: "1.0.0", sha512: manifest.file.sha512 }]);
  expect(list.releases[0].url).toBe(`${cloud.tlsOrigin}/releases/download/v1.0.0${manifest.file.url}`);
  const notices = await readFile(join(folder, "old/resources/NOTICES.txt"), "utf8");
  // The list must include a package of the page, the server, the plugins, the copied modules and the crash reporter.
  for (const name of ["preact", "undici", "@hyzyla/pdfium", "libsql", "@sentry/core", "Node.js", "PDFium"])
    expect(notices).toMatch(new RegExp(`=\n${name}\\b`));
  const installed = join(folder, "Velmora.AppImage");
  await copyFile(old, installed);
  cloud.control("set", { releases: { "1.0.1": { date: DATE, file: next } } });

  const desktop = await startDesktop({
    launcher: installed,
    env: { NODE_EXTRA_CA_CERTS: join(folder, "tls/cert.pem") },
  });
  const page = await desktop.page();
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  await page.type("Good morning");
  await page.press("Enter");
  await shows(page, "You wrote: Good morning");
  expect(await ask(desktop, "recovery.recordHealthy()")).toMatchObject({
    value: { currentVersion: "1.0.0" },
  });
  expect(await ask(desktop, 'invokeDesktop("desktopIntegrationInstall")')).toMatchObject({
    value: { ok: true, status: { state: "integrated" } },
  });
  await shows(page, "Version 1.0.1 is there.");
  await click(page, "Download");
  await click(page, "Restart now");
  await desktop.restarted();
  await shows(await desktop.page(), "You wrote: Good morning");
  expect(await ask(desktop, "updater.getChannel()")).toMatchObject({ value: { currentVersion: "1.0.1" } });
  const launcher = join(desktop.home, ".local/share/applications/com.marblefinch.tidewell.desktop");
  await until(async () => (await readFile(launcher, "utf8")).includes("X-TideWell-Version=1.0.1\n"));

  // The release host can't be reached.
  cloud.control("fail", { path: "/win/stable/:file", reset: true, times: 0 });
  const releases = [{ id: "1.0.0", version: "1.0.0", marking: "previous" }];
  expect(await ask(desktop, "recovery.list()")).toEqual({ value: { ok: true, reason: "offline", releases } });
  void ask(desktop, "recovery.restorePrevious()").catch(() => {});
  await desktop.restarted();
  await shows(await desktop.page(), "You wrote: Good morning");
  expect(await ask(desktop, "updater.getChannel()")).toMatchObject({ value: { currentVersion: "1.0.0" } });
});

test("a version that can't even load gives way to the one that was kept", async () => {
  const home = await temporaryFolder();
  const out = join(home, "broken");
  const run = (...args: string[]) => promisify(execFile)(process.execPath, args);
  await run("scripts/package.mjs", "--out", out);
  await rm(join(out, "resources/node_modules/libsql"), { recursive: true });
  const installed = join(home, "Velmora.AppImage");
  await run("scripts/one-file.mjs", out, installed);
  const kept = `#!/bin/sh\necho started > "${home}/sign"\n`;
  const sha512 = createHash("sha512").update(kept).digest("base64");
  const dialog = join(home, "bin/zenity");
  const cache = join(home, "profile/app-recovery-cache");
  const describe = (version: string) => JSON.stringify({ version, fileName: "old.AppImage", sha512 });
  const { version } = JSON.parse(await readFile(join(out, "resources/package.json"), "utf8"));
  for (const [path, text] of [
    [join(cache, "old.AppImage"), kept],
    [join(cache, "metadata.json"), describe(version)],
    [dialog, "#!/bin/sh\n"],
  ] as const) {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text, { mode: 0o755 });
  }
  const env = { PATH: `${dirname(dialog)}:${process.env.PATH}` };
  // The kept version is the same, so the app can't go back to it.
  const first = await startDesktop({ home, launcher: installed, env });
  expect(await first.exit).toBe(1);
  expect(first.output.text).toContain(`Get the app anew, and put it in the place of ${installed}.`);

  await writeFile(join(cache, "metadata.json"), describe("0.9.0"));
  const desktop = await startDesktop({ home, launcher: installed, env });
  await desktop.exit;
  expect(desktop.output.text).toContain("Version 0.9.0, which was here before it, can be put back.");
  await until(() => readFile(join(home, "sign"), "utf8").catch(() => undefined));
  expect(await readFile(installed, "utf8")).toBe(kept);
});

test("a version that can't start offers the one before", async () => {
  const candidates = [{ version: "1.0.0", verified: true, artifactUrl: "https://releases.test/1.0.0" }];
  const desktop = await startDesktop({
    env: {
      TIDEWELL_EVAL_FATAL_DESKTOP_BOOTSTRAP_FAILURE: "The server is broken",
      TIDEWELL_EVAL_RECOVERY_CANDIDATES: JSON.stringify(candidates),
    },
  });
  const page = await desktop.page();
  await shows(page, "The server is broken");
  await click(page, "Restore previous version");
  await until("the version is asked for", async () => {
    await page.evaluate(
      "__tidewellRecoveryControl.snapshot().then((value) => { globalThis.chosen = value; })",
    );
    return page.evaluate("globalThis.chosen?.installRequests.length > 0");
  });
  expect(await page.evaluate("globalThis.chosen")).toMatchObject({
    installRequests: [{ version: "1.0.0" }],
  });
});
