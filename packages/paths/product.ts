// Tells where the product keeps its own files.
import { createHash } from "node:crypto";
import { folderFromEnv, type PathHost, type PathInputs, pathHost, windowsAppData } from "./host.ts";
import { fromHome } from "./workspace-root.ts";

const PRODUCT = "tidewell";
const BOOTSTRAP_FILE = "desktop-bootstrap.json";

/** Variables that each name a file or a folder of the product. */
const PLACES = [
  "TIDEWELL_SERVER_CONFIG",
  "TIDEWELL_ENV_STORE",
  "TIDEWELL_DATA_DIR",
  "TIDEWELL_DESKTOP_BOOTSTRAP_PATH",
  "TIDEWELL_DESKTOP_USERDATA",
  "TIDEWELL_RUNTIME_DB",
  "TIDEWELL_TOKEN_STORE",
  "TIDEWELL_SERVER_LOG_FILE",
];

/**
 * Makes full paths of these variables. Called as a program's first step: a file of variables doesn't replace "~", as a
 * shell would, and the engine, which inherits them, works in other folders.
 */
export function readPlacesFromHome(env: NodeJS.ProcessEnv): void {
  for (const name of PLACES) if (env[name]) env[name] = pathHost().path.resolve(fromHome(env[name], { env }));
}

export function tidewellConfigDir(inputs?: PathInputs): string {
  const host = pathHost(inputs);
  return host.platform === "win32"
    ? host.path.join(windowsAppData(host, "Roaming"), PRODUCT)
    : host.path.join(folderFromEnv(host, "XDG_CONFIG_HOME") ?? homeConfig(host), PRODUCT);
}

export function tidewellServerConfigPath(inputs?: PathInputs): string {
  const { env, path } = pathHost(inputs);
  return env.TIDEWELL_SERVER_CONFIG || path.join(tidewellConfigDir(inputs), "server.json");
}

export function tidewellEnvStorePath(inputs?: PathInputs): string {
  const { env, path } = pathHost(inputs);
  return env.TIDEWELL_ENV_STORE || path.join(tidewellConfigDir(inputs), "env.json");
}

export function tidewellServerDataDir(inputs?: PathInputs): string {
  const { env, home, path } = pathHost(inputs);
  return env.TIDEWELL_DATA_DIR || path.join(home, ".tidewell", "tidewell-server");
}

/** Returns the folder for all that the app keeps for conversations. */
export function conversationFilesDir(inputs?: PathInputs): string {
  return pathHost(inputs).path.join(tidewellServerDataDir(inputs), "conversation-files");
}

/**
 * Returns the part of that folder for one workspace: copies of attached files, and what was read of PDF files.
 * `workspaceRoot` must be a real path.
 */
export function workspaceConversationFilesDir(workspaceRoot: string, inputs?: PathInputs): string {
  const { path } = pathHost(inputs);
  // The name is for people who look for a file there.
  const name = path
    .basename(workspaceRoot)
    .replace(/[^\w-]+/g, "_")
    .slice(0, 40);
  const id = createHash("sha256").update(workspaceRoot).digest("hex").slice(0, 16);
  return path.join(conversationFilesDir(inputs), `${name}-${id}`);
}

/** Returns the folder for old texts of files in which the agent is writing at the moment. */
export function unfinishedChangesDir(inputs?: PathInputs): string {
  return pathHost(inputs).path.join(tidewellServerDataDir(inputs), "unfinished-changes");
}

export function desktopBootstrapPath(inputs?: PathInputs): string {
  const host = pathHost(inputs);
  const override = host.env.TIDEWELL_DESKTOP_BOOTSTRAP_PATH?.trim();
  if (override) return override;
  if (host.env.TIDEWELL_DEV_MODE === "1" && inputs?.userDataDir) {
    // Don't use the present home: the desktop app changes its home to this folder while it runs.
    const home = host.path.join(inputs.userDataDir, "tidewell-dev-data", "home");
    return legacyDesktopBootstrapPath({ ...inputs, homeDir: home });
  }
  const folder =
    host.platform === "win32"
      ? host.path.join(windowsAppData(host, "Local"), PRODUCT)
      : tidewellConfigDir(inputs);
  return host.path.join(folder, BOOTSTRAP_FILE);
}

/** Returns the set-up's older path, which no variable changes. */
export function legacyDesktopBootstrapPath(inputs?: PathInputs): string {
  const host = pathHost(inputs);
  return host.path.join(homeConfig(host), PRODUCT, BOOTSTRAP_FILE);
}

function homeConfig({ home, path }: PathHost): string {
  return path.join(home, ".config");
}
