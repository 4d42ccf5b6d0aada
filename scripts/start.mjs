// Starts the server with an engine. Options behind "--" are passed to the server.
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { root } from "./build.mjs";
import { endWithNpm } from "./end-with-npm.mjs";
import { prepareEngine } from "./engine.mjs";
import { leaveNpm } from "./leave-npm.mjs";
import { setUp } from "./setup.mjs";

await setUp();
leaveNpm();

const { env } = process;
const args = process.argv.slice(2);
// npm has left the folder where the person stands. Paths on the command line begin there.
if (env.npm_lifecycle_event && env.INIT_CWD) process.chdir(env.INIT_CWD);

if (args.some((arg) => ["--help", "-h", "--version"].includes(arg))) {
  await built("tidewell-server");
} else {
  await chooseWorkspace();
  prepareEngine();
  env.TIDEWELL_MANAGE_OPENCODE ??= "1";
  endWithNpm();
  if (env.npm_lifecycle_event) expectSecondInterrupt();
  const { runningConfig } = await built("tidewell-server");
  if (runningConfig) showExample(runningConfig);
}

/**
 * Keeps the server from being ended twice. On Ctrl+C it gets the signal from the terminal and from npm. Without a
 * lasting listener, the second signal would end it at once. But as long as the server itself doesn't listen yet, the
 * first one must end it.
 */
function expectSecondInterrupt() {
  let isEnding = false;
  process.on("SIGINT", () => {
    if (!isEnding && process.listenerCount("SIGINT") === 1) process.exit(130);
    isEnding = true;
  });
}

function built(name) {
  return import(`../dist/${name}.js`);
}

/** Gives the server a folder of its own, unless one is named here or in its configuration. */
async function chooseWorkspace() {
  if (args.includes("--workspace") || env.TIDEWELL_WORKSPACES || (await configuresWorkspaces())) return;
  const folder = join(root, "workspace");
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    console.error(`${folder} can't be made (${error.code}); name another folder with --workspace.`);
    process.exit(1);
  }
  process.argv.push("--workspace", folder);
}

async function configuresWorkspaces() {
  const { tidewellServerConfigPath } = await built("paths");
  const named = args.includes("--config") ? args[args.lastIndexOf("--config") + 1] : undefined;
  const path = named || tidewellServerConfigPath();
  if (!existsSync(path)) return false;
  try {
    return JSON.parse(readFileSync(path, "utf8")).workspaces?.length > 0;
  } catch {
    // The server itself will explain what is wrong with the file.
    return true;
  }
}

/** Prints commands to paste that open a conversation and get an answer. */
function showExample({ host, port, token, tokenSource, readOnly, workspaces }) {
  const reachable = ["0.0.0.0", "::"].includes(host) ? "127.0.0.1" : host;
  const address = `http://${reachable.includes(":") ? `[${reachable}]` : reachable}:${port}`;
  const isShown = tokenSource === "generated";
  const shown = isShown ? token : "<client token>";
  const paste = isShown ? "paste this" : "put your client token into this and paste it";
  const here = workspaces.find(({ workspaceType }) => workspaceType !== "remote") ?? workspaces[0];
  const sessions = `${here ? `/workspace/${encodeURIComponent(here.id)}` : ""}/opencode/session`;
  // Keep the token out of curl's options, which every user of the computer can read. The shell runs `echo` itself.
  const call = `echo 'header = "Authorization: Bearer ${shown}"' | curl -sK-`;
  if (readOnly) {
    console.log(`\nTo see the conversations, ${paste}:\n${call} ${address}${sessions}\n`);
    return;
  }
  const place = here?.path ? ` in ${here.path}` : "";
  const post = `${call} -H "Content-Type: application/json" ${address}${sessions}`;
  const id = `$(${post} -d '{}' | node -pe 'JSON.parse(fs.readFileSync(0)).id')`;
  const prompt = `{"parts":[{"type":"text","text":"Hello"}]}`;
  console.log(
    `\nTo open a conversation${place} and get an answer, ${paste}:\n${post}/${id}/message -d '${prompt}'\n`,
  );
}
