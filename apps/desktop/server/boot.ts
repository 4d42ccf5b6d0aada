// Starts the runtime for the workspace that was selected last, and ends it when the app quits.

import { errorMessage } from "@tidewell/base/errors.ts";
import type {
  DesktopEngineInfo,
  DesktopServerInfo,
  DesktopWorkspace,
  RuntimeBootResult,
} from "@tidewell/types";
import type { RuntimeManager, WorkspaceStore } from "../app/components.ts";
import type { AppWindow } from "../shell/index.ts";

export interface RuntimeBootOptions {
  workspaceStore: Pick<
    WorkspaceStore,
    "readWorkspaceState" | "setSelectedWorkspace" | "setRuntimeActiveWorkspace"
  >;
  runtimeManager: Pick<RuntimeManager, "engineStart" | "startForRemotes" | "tidewellServerInfo" | "dispose">;
  /** The main window, if there is one. */
  getWindow(): AppWindow | undefined;
  env?: NodeJS.ProcessEnv;
}

export interface RuntimeBoot {
  /** One boot for each process, shared by all who ask; it never fails. */
  ensureRuntimeBootstrap(): Promise<RuntimeBootResult>;
  showShutdownScreen(): void;
  /** Never fails. */
  disposeRuntimeBeforeQuit(): Promise<void>;
}

type SuccessfulBoot = Extract<RuntimeBootResult, { ok: true }>;

export function createRuntimeBoot(options: RuntimeBootOptions): RuntimeBoot {
  let boot: Promise<RuntimeBootResult> | undefined;
  let isDisposed = false;
  return {
    ensureRuntimeBootstrap() {
      boot ??= bootRuntimeForSelectedWorkspace(options).catch((error) => ({
        ok: false,
        error: errorMessage(error),
      }));
      return boot;
    },
    showShutdownScreen: () => showShutdownScreen(options.getWindow()),
    async disposeRuntimeBeforeQuit() {
      if (isDisposed) return;
      isDisposed = true;
      await options.runtimeManager.dispose().catch((error) => {
        console.error("[runtime] could not be stopped in order", error);
      });
    },
  };
}

export async function bootRuntimeForSelectedWorkspace({
  workspaceStore,
  runtimeManager,
  env = process.env,
}: RuntimeBootOptions): Promise<SuccessfulBoot> {
  const wantedFailure = env.TIDEWELL_EVAL_FATAL_DESKTOP_BOOTSTRAP_FAILURE;
  if (wantedFailure !== undefined) throw new Error(wantedFailure);

  const { workspaces, ...state } = await workspaceStore.readWorkspaceState();
  const local = workspaces.filter((entry) => localPath(entry) !== "");
  const selectedId = state.selectedId || state.activeId;
  // The way to a workspace on another computer leads through the server here; the page remembers which one it has shown.
  const selected = local.find(({ id }) => id === selectedId) ?? local[0];
  const finish = async (engine: DesktopEngineInfo, workspaceId: string | null): Promise<SuccessfulBoot> => {
    const tidewellServer = assertTidewellServerReady(await runtimeManager.tidewellServerInfo());
    return { ok: true, skipped: false, engine, tidewellServer, workspaceId };
  };
  if (!selected) {
    const engine = await runtimeManager.startForRemotes();
    return engine ? finish(engine, null) : { ok: true, skipped: true, reason: "no-local-workspace" };
  }
  const root = localPath(selected);

  const paths = [...new Set(local.map(localPath))];
  const start = (projectDir: string, workspacePaths: string[]) =>
    runtimeManager.engineStart(projectDir, { runtime: "direct", workspacePaths });
  // Changes the selection alone: the rest of the list may have changed while the engine started.
  const select = async (id: string) => {
    await workspaceStore.setSelectedWorkspace(id);
    await workspaceStore.setRuntimeActiveWorkspace(id);
  };
  const startFallback = async (failure: unknown) => {
    const fallback = local.find((entry) => localPath(entry) !== root);
    if (!fallback) throw failure;
    console.warn("[runtime] selected workspace failed during boot; trying fallback workspace", {
      selectedWorkspaceId: selected.id || null,
      fallbackWorkspaceId: fallback.id || null,
      error: errorMessage(failure),
    });
    const path = localPath(fallback);
    const engine = await start(path, [path, ...paths.filter((other) => other !== path && other !== root)]);
    await select(fallback.id).catch(() => {});
    return { engine, workspace: fallback };
  };
  const { engine, workspace } = await start(root, paths).then(
    (info) => ({ engine: info, workspace: selected }),
    startFallback,
  );
  return finish(engine, workspace.id || null);
}

export function assertTidewellServerReady(info: DesktopServerInfo): DesktopServerInfo {
  const fault = !info.running
    ? "stay running"
    : !info.baseUrl
      ? "report a base URL"
      : !info.ownerToken && !info.clientToken
        ? "report an access token"
        : undefined;
  if (fault) throw new Error(`Velmora server did not ${fault} after startup.`);
  return info;
}

/** Returns the folder, or an empty text for a remote workspace. */
function localPath({ workspaceType, path }: DesktopWorkspace): string {
  return workspaceType === "remote" ? "" : (path ?? "").trim();
}

/**
 * Draws the screen into the present document. Another address would need a new renderer, and the app's files may be
 * gone after an update.
 */
function showShutdownScreen(window: AppWindow | undefined): void {
  if (!window || window.destroyed) return;
  // The page's policy still holds, and it refuses styles that stand in the document.
  const script = `{
    document.open(); document.write(${JSON.stringify(SHUTDOWN_SCREEN)}); document.close();
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(${JSON.stringify(SHUTDOWN_STYLE)});
    document.adoptedStyleSheets = [sheet];
  }`;
  // A window that is being torn down may fail at any point.
  const attempt = async (step: () => Promise<unknown>) => step().catch(() => {});
  void attempt(async () => window.show());
  void attempt(async () => window.page.run(script, { userGesture: true }));
}

const SHUTDOWN_STYLE = `
html { color-scheme: dark; background: #111214; color: #f2f3f5; }
body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center;
  font: 14px/1.5 system-ui, sans-serif; text-align: center; cursor: default; user-select: none; }
i { width: 22px; height: 22px; border: 2px solid #3c3f45; border-top-color: #f2f3f5; border-radius: 50%;
  animation: turn 0.9s linear infinite; }
h1 { margin: 20px 0 4px; font-size: 16px; font-weight: 600; }
p { margin: 0; color: #a0a4ab; }
@keyframes turn { to { transform: rotate(1turn); } }
@media (prefers-reduced-motion: reduce) { i { animation-duration: 6s; } }
`;

const SHUTDOWN_SCREEN = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Stopping Velmora services</title>
<i></i>
<h1>Stopping Velmora services</h1>
<p>Closing local workers and background services...</p>
</html>`;
