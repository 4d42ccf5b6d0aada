// The start, from the first steps until the main window is open. Requests of its page wait until everything is
// prepared.
import { join } from "node:path";
import { sleep } from "@tidewell/base/deadline.ts";
import { removeLeftOverFiles } from "@tidewell/base/left-over-files.ts";
import type { ReadBootstrapConfig } from "@tidewell/types";
import { installMediaPermissionHandlers } from "./app/media.ts";
import { PAGE_MEMORY } from "./app/page-memory.ts";
import { runDetachedTask } from "./app/process-resilience.ts";
import { addShellPath } from "./app/shell-path.ts";
import { BROWSER_PARTITION } from "./browser/index.ts";
import type { Components } from "./composition.ts";
import { putSettingsAsideIfDamaged, tellOfDamagedFiles } from "./damaged-files.ts";
import { createWindowCertificateVerifyProc } from "./server/certificate-trust.ts";
import { openPartition } from "./shell/index.ts";

const BROWSER_START_MS = 2_000;

/** Starts the app. `shellIsReady` settles when Chromium runs; it was started before. */
export async function startUp(components: Components, shellIsReady: Promise<void>): Promise<void> {
  const { workspaceStore, brand, browser, deepLinks, quitSequencer, updates, maintenance } = components;
  trustSystemCertificates(components);
  // Queue the links before there is a window. An open one would get them twice, now and when its page loads.
  deepLinks.queueDeepLinks(deepLinks.forwardedDeepLinks(process.argv));
  const config = await workspaceStore.getDesktopBootstrapConfig();
  await brand.showName(config);
  const windowStands = shellIsReady.then(() => {
    performance.mark("chromium runs");
    return openWindow(components).catch((error) => {
      if (!openPartition("app", components.app).wasLost) throw error;
      // Its Chromium has crashed or was ended from outside. Open the window again, as at any later time.
      return openWindow(components);
    });
  });
  // Wait for both at once, so that a failure of either is handled.
  const [{ problem, damaged }] = await Promise.all([prepare(components, config), windowStands]);
  // Don't wait, as the icon may have to be downloaded.
  runDetachedTask("apply brand icon", () => brand.showIcon(config));
  // Start the built-in browser early for people who use it, and for tools that drive it. It costs as much as the app
  // itself, so others get it with their first tab. The short wait keeps it from slowing the app's own start.
  const isBrowserUsed = openPartition(BROWSER_PARTITION, components.app).wasStarted;
  if (isBrowserUsed || Number(process.env.TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT) > 0)
    runDetachedTask("start the built-in browser", async () => {
      await sleep(BROWSER_START_MS);
      if (quitSequencer.phase() === "idle") await browser.panel.session.ensureBrowserSession().start();
    });
  runDetachedTask("initialize updater", () => updates.ensureUpdateClient());
  if (problem)
    runDetachedTask("show default workspace warning", () => showWorkspaceWarning(components, problem));
  runDetachedTask("tell of damaged files", () => tellOfDamagedFiles(components, damaged));
  maintenance.promptForIntegration();
}

/**
 * Opens the main window, also after its Chromium has ended. Each new Chromium has to be told again which permissions
 * the page has.
 */
export async function openWindow({ app, pageUrl, mainWindow }: Components): Promise<void> {
  await Promise.all([
    mainWindow.createMainWindow(),
    installMediaPermissionHandlers(openPartition("app", app), pageUrl),
  ]);
}

async function prepare(components: Components, config: ReadBootstrapConfig) {
  const { workspaceStore, runtimeManager, runtimeBoot, uiControl } = components;
  const programsAreKnown = addShellPath(join(components.app.path("userData"), "shell-path"));
  const damaged = await putSettingsAsideIfDamaged();
  // A crash may have left copies of drafts, and of the workspace list, which contains tokens.
  const userData = components.app.path("userData");
  await removeLeftOverFiles([userData, join(userData, PAGE_MEMORY)]);
  await orWarn("[velmora] engine config injection failed", () => writeEngineConfig(components));
  // End engines that an earlier run has left. The server checks again before it starts one.
  await runtimeManager.prepareFreshRuntime().catch(() => {});
  await workspaceStore.migrateLegacyDesktopWorkspaceStateIfNeeded();
  const problem = await openFirstWorkspace(components, config);
  await orWarn("[ui-control] failed to start", () => uiControl.start());
  const { asked } = await programsAreKnown;
  performance.mark("prepared");
  // Don't wait, as the page shows the progress.
  const boot = runtimeBoot.ensureRuntimeBootstrap();
  runDetachedTask("look for a new search path", async () => {
    await Promise.all([asked, boot]);
    runtimeManager.renewEngine();
  });
  components.endPreparation();
  return { problem, damaged };
}

async function orWarn(message: string, step: () => Promise<unknown>): Promise<void> {
  await step().catch((error) => console.warn(message, error));
}

function writeEngineConfig({ app, identity, runtimeManager }: Components): Promise<void> {
  const own = join(app.path("userData"), "tidewell-dev-data/config/opencode");
  return runtimeManager.ensureVelmoraEngineConfig({ configDir: identity.isDevMode ? own : "" });
}

/**
 * Accepts certificates that the system trusts. The system's authorities are read only when Chromium doubts a first
 * certificate.
 */
function trustSystemCertificates({ app, pageUrl, runtimeManager }: Components): void {
  let verify: Promise<ReturnType<typeof createWindowCertificateVerifyProc>> | undefined;
  openPartition("app", app).onCertificate(async (problem) => {
    verify ??= runtimeManager
      .systemCaCertificates()
      .then((certificates) => createWindowCertificateVerifyProc(certificates, pageUrl));
    return (await verify)(problem);
  });
}

/** Makes the first workspace, on the first launch on a machine that no organisation has set up. */
async function openFirstWorkspace(
  { identity, workspaceStore }: Components,
  { fromFile, requireSignin }: ReadBootstrapConfig,
) {
  if (identity.distribution.flavor !== "public" || fromFile || requireSignin) return undefined;
  const problem = await workspaceStore.bootstrapFirstLaunchWorkspace();
  if (problem) {
    console.warn("[workspace] default folder unavailable; continuing without a workspace", problem);
  }
  return problem;
}

async function showWorkspaceWarning({ desk }: Components, { error }: { error: string }): Promise<void> {
  await desk.messageBox({
    type: "warning",
    message: "Velmora could not prepare its default folder",
    detail: `Velmora is open without a workspace. Choose one with "Open a folder".\n\n${error}`,
    buttons: ["Continue"],
  });
}
