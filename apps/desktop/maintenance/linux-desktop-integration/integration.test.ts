import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { createLinuxDesktopIntegration, ICON_SIZES } from "./integration.ts";

const SCHEME = "x-scheme-handler/tidewell";

/** A desktop whose tools work like the real ones, but answer no question. */
async function desktop() {
  const home = await temporaryFolder();
  const put = async (path: string, text: string) => {
    await mkdir(dirname(join(home, path)), { recursive: true });
    await writeFile(join(home, path), text);
    return text;
  };
  for (const size of ICON_SIZES) await put(`resources/icons/linux/${size}x${size}.png`, `${size}`);
  const messageBox = vi.fn(async () => 0);
  const runCommand = async (command: string, [action, id]: string[]) => {
    if (command === "xdg-mime" && action === "default") {
      await put(".config/mimeapps.list", `[Default Applications]\n${SCHEME}=${id};\n`);
    }
    return { ok: true, stdout: "", stderr: "" };
  };
  const start = (appImage: string, version = "1.0.0", isPackaged = true, isThrowAway = false) =>
    createLinuxDesktopIntegration({
      app: { isPackaged, version },
      desk: { messageBox },
      appName: "Velmora",
      distribution: "public",
      isThrowAway,
      resourcesPath: join(home, "resources"),
      env: { APPIMAGE: appImage },
      platform: "linux",
      homeDir: home,
      runCommand,
    });
  const read = (path: string) => readFile(join(home, path), "utf8");
  return { home, put, read, start, messageBox };
}

const ENTRY = ".local/share/applications/com.marblefinch.tidewell.desktop";
const launcher = (exec: string) => `[Desktop Entry]\nExec=${exec}\nMimeType=${SCHEME};\n`;

it("asks once, repairs itself after an update without a word, and gives the links back", async () => {
  const { put, read, start, messageBox, home } = await desktop();
  await put(".local/share/applications/other.desktop", launcher("other %u"));
  await put(
    ".config/mimeapps.list",
    `[Default Applications]\n${SCHEME}=gone.desktop;other.desktop;\ntext/html=b.desktop\n`,
  );
  const first = start("/apps/Velmora-1.AppImage");
  expect(await first.maybePrompt()).toMatchObject({
    state: "not_integrated",
    handlerDesktopId: "other.desktop",
  });
  messageBox.mockResolvedValueOnce(1);
  expect(await first.maybePrompt()).toMatchObject({ state: "integrated", issues: [] });
  expect(messageBox).toHaveBeenCalledTimes(2);

  const updated = start("/apps/Velmora-2.AppImage", "2.0.0");
  expect(await updated.getStatus()).toMatchObject({
    state: "needs_repair",
    issues: ["appimage-path", "version"],
  });
  expect(await updated.maybePrompt()).toMatchObject({ state: "integrated" });
  expect(await read(ENTRY)).toContain(
    'Exec="/apps/Velmora-2.AppImage" %U\nTryExec=/apps/Velmora-2.AppImage\n',
  );
  expect(messageBox).toHaveBeenCalledTimes(2);

  expect(await updated.remove()).toMatchObject({ ok: true, status: { handlerDesktopId: "other.desktop" } });
  expect(await updated.maybePrompt()).toMatchObject({ state: "not_integrated" });
  expect(messageBox).toHaveBeenCalledTimes(2);

  await updated.install();
  await rm(join(home, ".local/share/applications/other.desktop"));
  await updated.remove();
  expect(await read(".config/mimeapps.list")).toBe(`[Default Applications]\n${SCHEME}=\n`);
});

it("leaves launchers alone that others have made", async () => {
  const { put, read, start } = await desktop();
  const program = "/apps/Velmora.AppImage";
  const foreign = await put(ENTRY, launcher("other"));
  const refused = await start(program).install();
  expect(refused).toMatchObject({ ok: false, error: expect.stringContaining("will not be overwritten") });
  expect(await read(ENTRY)).toBe(foreign);

  const managed = await put(".local/share/applications/manager.desktop", launcher(`'${program}' %U`));
  const integration = start(program);
  expect(await integration.getStatus()).toMatchObject({
    ownership: "external",
    issues: ["protocol-handler"],
  });
  expect(await integration.install()).toMatchObject({ ok: false });
  expect(await integration.install({ useExternalLauncher: true })).toMatchObject({
    ok: true,
    status: { state: "managed_externally", handlerDesktopId: "manager.desktop" },
  });
  expect(await integration.remove()).toMatchObject({ ok: false });
  expect(await read(".local/share/applications/manager.desktop")).toBe(managed);
});

it("does nothing for a copy that isn't one file", async () => {
  const { start } = await desktop();
  for (const integration of [start("relative"), start(""), start("/a", "1", false)]) {
    expect(await integration.install()).toMatchObject({ ok: false, status: { state: "unsupported" } });
  }
});

it("is refused for a throw-away profile", async () => {
  const { start } = await desktop();
  const integration = start("/a", "1", true, true);
  const refusal = "Desktop integration is disabled for test profiles.";
  await expect(integration.install()).rejects.toThrow(refusal);
  await expect(integration.remove()).rejects.toThrow(refusal);
});
