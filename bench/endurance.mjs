// Four hours of use in twenty minutes: what the server holds at the end must be what it held after the first minute.
// On Linux, by hand, after "npm run build": node bench/endurance.mjs [minutes]
import { readdir, readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { openCloud } from "../tools/dev-cloud/cloud.mjs";
import { startProgram } from "./program.mjs";

const MINUTES = Number(process.argv[2] ?? 20);
const WORKSPACES = 20;
const CONVERSATIONS = 200;
const TABS = 10;
/** How long a minute of the use takes here. */
const MINUTE_MS = 5000;
/** Long enough for an engine that was replaced to have gone. */
const QUIET_MS = 15_000;
/** What may have come on top: up to 64 connections to the engine are kept for the next reads. */
const ALLOWED = { megabytes: 8, files: 4, toEngine: 64, processes: 0 };

/** What happens every so many minutes of the use; each is told which time it is. */
const HABITS = [
  { every: 1, act: runAutomation },
  { every: 1, act: readConversation },
  { every: 5, act: reloadTab },
  { every: 10, act: issueAndRevokeToken },
  { every: 20, act: reloadEngine },
  { every: 30, act: signInAndOut },
];

const cloud = await openCloud({});
// Kept connections of this program would count among the server's open files.
const program = await startProgram({ workspaces: WORKSPACES, headers: { connection: "close" } });
const { ids, call, request } = program;
/** @type {{ minute: number, tabs: AbortController[], conversations: { workspace: string, id: string }[], failures: Map<string, number>, done: Map<string, number> }} */
const use = { minute: 0, tabs: [], conversations: [], failures: new Map(), done: new Map() };
try {
  await begin();
  await live(60_000);
  const beginning = await measure();
  report("after the first minute", beginning);
  for (let minute = 2; minute < MINUTES; minute++) {
    await live(60_000);
    if (minute % 5 === 0) report(`after ${minute} minutes`, await measure());
  }
  await live(60_000);
  const end = await measure();
  report("at the end", end);
  console.log("done:", Object.fromEntries(use.done));
  if (use.failures.size > 0) console.log("failed:", Object.fromEntries(use.failures));
  const grown = Object.keys(ALLOWED).filter((key) => end[key] > beginning[key] + ALLOWED[key]);
  console.log(grown.length > 0 ? `GROWN: ${grown.join(", ")}` : "nothing has grown");
  process.exitCode = grown.length > 0 || use.failures.size > 0 ? 1 : 0;
} finally {
  for (const tab of use.tabs) tab.abort();
  await program.stop();
  await cloud.close();
}

async function begin() {
  for (let index = 0; index < CONVERSATIONS; index++) {
    const workspace = ids[index % WORKSPACES];
    const { id } = await call("POST", `/workspace/${workspace}/opencode/session`, { body: {} });
    use.conversations.push({ workspace, id });
  }
  for (let index = 0; index < TABS; index++) use.tabs.push(openTab(index));
}

/** Every habit at its times; what takes longer than its turn goes on beside the others. */
async function live(ms) {
  const running = new Set();
  const minutes = Math.round(ms / MINUTE_MS);
  for (let minute = 0; minute < minutes; minute++) {
    use.minute += 1;
    for (const { every, act } of HABITS) {
      if (use.minute % every > 0) continue;
      const acting = act(use.minute / every)
        .then(() => count(use.done, act.name))
        .catch((error) => count(use.failures, `${act.name}: ${error.message}`))
        .finally(() => running.delete(acting));
      running.add(acting);
    }
    await sleep(MINUTE_MS);
  }
  await Promise.all(running);
}

async function runAutomation(time) {
  const { workspace, id } = use.conversations[time % CONVERSATIONS];
  const parts = [{ type: "text", text: `Report number ${time}` }];
  await call("POST", `/workspace/${workspace}/opencode/session/${id}/message`, { body: { parts } });
}

/** As a tab does that shows one. */
async function readConversation(time) {
  const { workspace, id } = use.conversations[(time * 7) % CONVERSATIONS];
  const mount = `/workspace/${workspace}`;
  const paths = [
    `/opencode/session/${id}/message`,
    "/opencode/session",
    "/opencode/session/status",
    "/opencode/permission",
    "/skills",
    "/mcp",
    "/audit",
  ];
  await Promise.all(paths.map((path) => call("GET", mount + path)));
}

async function reloadTab(time) {
  const index = time % TABS;
  use.tabs[index].abort();
  use.tabs[index] = openTab(index);
}

/** Follows the events of its workspace, and comes back when the stream ends. */
function openTab(index) {
  const leaving = new AbortController();
  const { signal } = leaving;
  const follow = async () => {
    while (!signal.aborted) {
      const response = await request("GET", `/workspace/${ids[index]}/opencode/event`, { signal });
      for await (const _piece of response.body ?? []) if (signal.aborted) return;
      await sleep(100);
    }
  };
  follow().catch((error) => {
    if (!signal.aborted) count(use.failures, `event stream: ${error.message}`);
  });
  return leaving;
}

async function issueAndRevokeToken() {
  const { id, token } = await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } });
  await call("GET", `/workspace/${ids[0]}/opencode/session`, { as: token });
  await call("DELETE", `/tokens/${id}`, { as: "host" });
}

async function reloadEngine(time) {
  await call("POST", `/workspace/${ids[time % WORKSPACES]}/engine/reload`, { body: {} });
}

async function signInAndOut(time) {
  const handover = await fetch(`${cloud.origin}/handover`);
  const { session, cloud: entry } = JSON.parse(await handover.text());
  const mcp = `/workspace/${ids[time % WORKSPACES]}/mcp/tidewell-cloud`;
  await call("PUT", "/orvik-session", { as: "host", body: session });
  await call("POST", `${mcp}/reconcile`, { as: "host", body: entry });
  await sleep(MINUTE_MS);
  await call("DELETE", mcp, { as: "host" });
  await call("DELETE", "/orvik-session", { as: "host" });
}

/** When nothing is under way any more. */
async function measure() {
  await sleep(QUIET_MS);
  // First: the files of closed databases go with the collection.
  const megabytes = (await program.memory()) / 2 ** 20;
  const toEngine = await connectionsTo((await program.engine()).url);
  const files = (await readdir(`/proc/${program.pid}/fd`)).length - toEngine;
  return { megabytes, files, toEngine, processes: (await descendants(program.pid)).length };
}

/** Nobody else on this computer knows the engine. */
async function connectionsTo(url) {
  const port = Number(new URL(url).port).toString(16).toUpperCase().padStart(4, "0");
  const established = new RegExp(`^ *\\d+: \\S+ \\S+:${port} 01 `, "gm");
  return (await readFile("/proc/net/tcp", "utf8")).match(established)?.length ?? 0;
}

async function descendants(pid) {
  const text = await readFile(`/proc/${pid}/task/${pid}/children`, "utf8");
  const children = text.split(" ").filter(Boolean);
  return [...children, ...(await Promise.all(children.map(descendants))).flat()];
}

function report(when, { megabytes, files, toEngine, processes }) {
  const connections = `${toEngine} connections to the engine`;
  console.log(
    `${when}: ${megabytes.toFixed(1)} MB, ${files} open files, ${connections}, ${processes} processes started`,
  );
}

function count(counts, name) {
  counts.set(name, (counts.get(name) ?? 0) + 1);
}
