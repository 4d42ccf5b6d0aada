// Starts the development cloud, or signs a running server in or out at one that runs.
import { readFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { endWithNpm } from "../../scripts/end-with-npm.mjs";
import { openCloud } from "./cloud.mjs";
import { signIn, signOut } from "./sign-in.mjs";

const USAGE = `usage: main.mjs [--port 8791] [--tls-port <n> --tls-dir <folder>] [--state <file>] [--control]
       main.mjs sign-in|sign-out <server URL> [--port 8791]`;
const OPTIONS = /** @type {const} */ ({
  port: { type: "string", default: "8791" },
  "tls-port": { type: "string" },
  "tls-dir": { type: "string" },
  state: { type: "string" },
  control: { type: "boolean" },
});
const COMMANDS = { "sign-in": signIn, "sign-out": signOut };

try {
  const { values, positionals } = parseArgs({ options: OPTIONS, allowPositionals: true });
  const [name, server, ...others] = positionals;
  const isComplete = Boolean(values["tls-port"]) === Boolean(values["tls-dir"]);
  if (others.length > 0 || !isComplete || (name && !(COMMANDS[name] && URL.canParse(server))))
    throw new Error(USAGE);
  if (name) await COMMANDS[name](server, `http://127.0.0.1:${values.port}`);
  else {
    endWithNpm();
    await start(values);
  }
} catch (error) {
  console.error(error.code === "ERR_PARSE_ARGS_UNKNOWN_OPTION" ? USAGE : error.message);
  process.exit(1);
}

async function start({ port, state, control, "tls-port": tlsPort, "tls-dir": dir }) {
  const { origin, tlsOrigin } = await openCloud({
    port: Number(port),
    ...(dir && { tls: { port: Number(tlsPort), dir } }),
    ...(state && { state: JSON.parse(readFileSync(state, "utf8")) }),
    control,
  });
  for (const address of [origin, tlsOrigin]) if (address) console.log(`dev cloud listening on ${address}`);
}
