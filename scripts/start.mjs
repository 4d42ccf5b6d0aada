// Starts the server with an engine. Options behind "--" are the server's own.
import { accessSync, constants, existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { delimiter, join } from "node:path";
import { root } from "./build.mjs";
import { setUp } from "./setup.mjs";

await setUp();

const { env } = process;
const args = process.argv.slice(2);

if (args.some((arg) => ["--help", "-h", "--version"].includes(arg))) {
  await import("../dist/tidewell-server.js");
} else {
  await chooseWorkspace();
  chooseEngine("TIDEWELL_OPENCODE_BIN", "opencode");
  chooseEngine("TIDEWELL_OPENCODE2_BIN", "opencode2");
  env.TIDEWELL_MANAGE_OPENCODE ??= "1";
  if (env.npm_lifecycle_event) endWithParent();
  const { runningConfig } = await import("../dist/tidewell-server.js");
  if (runningConfig) showExample(runningConfig);
}

/** Without a folder, here or in the server's configuration, the server works in one of its own. */
async function chooseWorkspace() {
  if (args.includes("--workspace") || env.TIDEWELL_WORKSPACES || (await configuresWorkspaces())) return;
  const folder = join(root, "workspace");
  mkdirSync(folder, { recursive: true });
  process.argv.push("--workspace", folder);
}

async function configuresWorkspaces() {
  const { tidewellServerConfigPath } = await import("../dist/paths.js");
  const named = args.includes("--config") ? args[args.lastIndexOf("--config") + 1] : undefined;
  const path = named || tidewellServerConfigPath();
  if (!existsSync(path)) return false;
  try {
    return JSON.parse(readFileSync(path, "utf8")).workspaces?.length > 0;
  } catch {
    // The server says what is wrong with the file.
    return true;
  }
}

/** The engine that the person names, else an installed one, else the development engine. */
function chooseEngine(variable, name) {
  if (env[variable]) {
    console.log(`Engine: ${env[variable]} (from ${variable})`);
    return;
  }
  const installed = findOnPath(name);
  env[variable] = installed ?? join(root, "tools/dev-engine", name);
  console.log(
    installed ? `Engine: ${installed}` : `Engine: the development engine ${name}; it calls no model`,
  );
}

function findOnPath(name) {
  const names = process.platform === "win32" ? [`${name}.exe`, `${name}.cmd`] : [name];
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.flatMap((folder) => names.map((file) => join(folder, file))).find(isProgram);
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * On SIGTERM npm ends only the shell in between. On Ctrl+C the server may hear of it twice, from the terminal and
 * from npm, and must not take the second time for impatience.
 */
function endWithParent() {
  const parent = process.ppid;
  const check = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(check);
    process.kill(process.pid, "SIGTERM");
  }, 250).unref();
  process.on("SIGINT", () => {});
}

/** Something to paste that opens a conversation and gets an answer. */
function showExample({ host, port, token, tokenSource }) {
  const reachable = ["0.0.0.0", "::"].includes(host) ? "127.0.0.1" : host;
  const address = `http://${reachable.includes(":") ? `[${reachable}]` : reachable}:${port}`;
  const shown = tokenSource === "generated" ? token : "<client token>";
  const post = `curl -s -H "Authorization: Bearer ${shown}" ${address}/opencode/session`;
  const id = `$(${post} -d '{}' | node -pe 'JSON.parse(fs.readFileSync(0)).id')`;
  const prompt = `{"parts":[{"type":"text","text":"Hello"}]}`;
  console.log(
    `\nTo open a conversation and get an answer, paste this:\n${post}/${id}/message -d '${prompt}'\n`,
  );
}
