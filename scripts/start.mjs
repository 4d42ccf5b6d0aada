// Starts the server with an engine. Options behind "--" are the server's own.
import { spawn } from "node:child_process";
import { accessSync, constants, existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { delimiter, join } from "node:path";
import { root } from "./build.mjs";
import { setUp } from "./setup.mjs";

await setUp();

const args = process.argv.slice(2);
const env = { ...process.env };
const serves = !args.some((arg) => ["--help", "-h", "--version"].includes(arg));

if (serves) {
  await chooseWorkspace();
  chooseEngine("TIDEWELL_OPENCODE_BIN", "opencode");
  chooseEngine("TIDEWELL_OPENCODE2_BIN", "opencode2");
  env.TIDEWELL_MANAGE_OPENCODE ??= "1";
}

const server = spawn(process.execPath, [join(root, "dist/tidewell-server.js"), ...args], {
  env,
  stdio: ["inherit", "pipe", "inherit"],
});
server.stdout.pipe(process.stdout);
// Whoever read the output may be gone (`npm start | head`). The server goes on, and must not face a full pipe.
process.stdout.on("error", () => server.stdout.resume());
if (serves) showExampleOnceReady();
// From a terminal the server gets Ctrl+C itself; a second SIGINT would end it before it has cleaned up.
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => server.kill("SIGTERM"));
if (env.npm_lifecycle_event) followParent();
server.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));

/** Without a folder, here or in the server's configuration, the server works in one of its own. */
async function chooseWorkspace() {
  if (args.includes("--workspace") || env.TIDEWELL_WORKSPACES || (await configuresWorkspaces())) return;
  const folder = join(root, "workspace");
  mkdirSync(folder, { recursive: true });
  args.push("--workspace", folder);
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

/** npm ends the shell in between, which tells nobody. */
function followParent() {
  const parent = process.ppid;
  setInterval(() => {
    if (process.ppid !== parent) server.kill("SIGTERM");
  }, 250).unref();
}

/** Something to paste that opens a conversation and gets an answer. */
function showExampleOnceReady() {
  let output = "";
  server.stdout.on("data", function read(chunk) {
    output += chunk;
    const [, url] = /TideWell server listening on (http\S+?)(?=["\s])/.exec(output) ?? [];
    if (!url || !/Workspaces: \d/.test(output)) return;
    server.stdout.off("data", read);
    const [, token = "<client token>"] = /Client token: ([\w-]+)/.exec(output) ?? [];
    const post = `curl -s -H "Authorization: Bearer ${token}" ${url.replace("0.0.0.0", "127.0.0.1")}/opencode/session`;
    const id = `$(${post} -d '{}' | node -pe 'JSON.parse(fs.readFileSync(0)).id')`;
    const prompt = `{"parts":[{"type":"text","text":"Hello"}]}`;
    console.log(
      `\nTo open a conversation and get an answer, paste this:\n${post}/${id}/message -d '${prompt}'\n`,
    );
  });
}
