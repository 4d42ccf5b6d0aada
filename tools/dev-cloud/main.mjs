// Starts the development cloud, or talks to a running one: signs a server and the desktop app in or out, or offers a
// run.
import { readFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { endWithNpm } from "../../scripts/end-with-npm.mjs";
import { openCloud } from "./cloud.mjs";
import { signDesktopIn, signDesktopOut } from "./desktop.mjs";
import { offerRun } from "./runs.mjs";
import { signIn, signOut } from "./sign-in.mjs";

const USAGE = `usage: main.mjs [--port 8791] [--tls-port <n> --tls-dir <folder>] [--state <file>] [--control]
       main.mjs sign-in|sign-out [<server URL>] [--port 8791]    without a server, the desktop app that runs
       main.mjs run "<what to do>" [--port 8791]                 for the desktop app that is signed in`;
/**
 * `parseArgs` knows only strings and booleans, so ports stay text until `start` converts them.
 */
const OPTIONS = /** @type {const} */ ({
  port: { type: "string", default: "8791" },
  "tls-port": { type: "string" },
  "tls-dir": { type: "string" },
  state: { type: "string" },
  control: { type: "boolean" },
});
/**
 * No argument is fine, as it means the desktop app. Otherwise it must be an absolute URL:
 * "localhost" alone fails.
 */
const isServer = (text) => text === undefined || URL.canParse(text);
/**
 * `takes` judges the argument before `run` is called.
 */
const COMMANDS = {
  "sign-in": {
    takes: isServer,
    run: (server, cloud) => (server ? signIn(server, cloud) : signDesktopIn(cloud)),
  },
  "sign-out": { takes: isServer, run: (server) => (server ? signOut(server) : signDesktopOut()) },
  run: { takes: (text) => Boolean(text?.trim()), run: offerRun },
};

try {
  const { values, positionals } = parseArgs({ options: OPTIONS, allowPositionals: true });
  const [name, argument, ...others] = positionals;
  // The port and the folder for TLS go together: both or neither.
  const isComplete = Boolean(values["tls-port"]) === Boolean(values["tls-dir"]);
  // An unknown command has no `takes`, so it ends in the usage text as well.
  if (others.length > 0 || !isComplete || (name && !COMMANDS[name]?.takes(argument))) throw new Error(USAGE);
  if (name) await COMMANDS[name].run(argument, `http://127.0.0.1:${values.port}`);
  else {
    endWithNpm();
    await start(values);
  }
} catch (error) {
  // Other errors, such as a port that is taken, show their own message.
  console.error(error.code === "ERR_PARSE_ARGS_UNKNOWN_OPTION" ? USAGE : error.message);
  // Exits explicitly, because the http server may already listen when the one for TLS fails, and
  // would keep the process alive.
  process.exit(1);
}

async function start({ port, state, control, "tls-port": tlsPort, "tls-dir": dir }) {
  // Absent options are left out or undefined, so that the defaults of `openCloud` apply.
  const { origin, tlsOrigin } = await openCloud({
    port: Number(port),
    ...(dir && { tls: { port: Number(tlsPort), dir } }),
    ...(state && { state: JSON.parse(readFileSync(state, "utf8")) }),
    control,
  });
  for (const address of [origin, tlsOrigin]) if (address) console.log(`dev cloud listening on ${address}`);
}
