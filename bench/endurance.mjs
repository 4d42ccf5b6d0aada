// Repeats four hours of use in twenty minutes. In the end, the server must hold as much as after the first minute. Run
// by hand on Linux, after "npm run build": node bench/endurance.mjs [minutes]
import { readdir, readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { openCloud } from "../tools/dev-cloud/cloud.mjs";
import { descendants, findGrowth, MINUTE_MS } from "./growth.mjs";
import { startProgram } from "./program.mjs";

const MINUTES = Number(process.argv[2] ?? 20);
const WORKSPACES = 20;
const CONVERSATIONS = 200;
const TABS = 10;
/** Long enough for a replaced engine to be gone. */
const QUIET_MS = 15_000;

const cloud = await openCloud({});
// Close each connection, as kept ones would count among the server's open files.
const program = await startProgram({ workspaces: WORKSPACES, headers: { connection: "close" } });
const { ids, call, request } = program;
/** @type {AbortController[]} */
const tabs = [];
/** @type {{ workspace: string, id: string }[]} */
const conversations = [];
/** Number of streams that have ended by themselves. */
let brokenTabs = 0;
try {
  await begin();
  await findGrowth({
    minutes: MINUTES,
    habits: [
      { every: 1, act: runAutomation },
      { every: 1, act: readConversation },
      { every: 5, act: reloadTab },
      { every: 10, act: issueAndRevokeToken },
      { every: 20, act: reloadEngine },
      { every: 30, act: signInAndOut },
    ],
    measure,
    // Up to 64 connections to the engine are kept for the next reads.
    allowed: { MB: 8, files: 4, "connections to the engine": 64, processes: 0, "broken tabs": 0 },
  });
} finally {
  for (const tab of tabs) tab.abort();
  await program.stop();
  await cloud.close();
}

async function begin() {
  for (let index = 0; index < CONVERSATIONS; index++) {
    const workspace = ids[index % WORKSPACES];
    const { id } = await call("POST", `/workspace/${workspace}/opencode/session`, { body: {} });
    conversations.push({ workspace, id });
  }
  for (let index = 0; index < TABS; index++) tabs.push(openTab(index));
}

async function runAutomation(time) {
  const { workspace, id } = conversations[time % CONVERSATIONS];
  const parts = [{ type: "text", text: `Report number ${time}` }];
  await call("POST", `/workspace/${workspace}/opencode/session/${id}/message`, { body: { parts } });
}

/** Sends the requests of a tab that shows a conversation. */
async function readConversation(time) {
  const { workspace, id } = conversations[(time * 7) % CONVERSATIONS];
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
  tabs[index].abort();
  tabs[index] = openTab(index);
}

/** Follows a workspace's events, and connects again when the stream ends. */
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
    if (signal.aborted) return;
    brokenTabs += 1;
    console.error("An event stream failed:", error);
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

async function measure() {
  await sleep(QUIET_MS);
  // Measured first, as it collects garbage, which also closes the files of unused databases.
  const MB = (await program.memory()) / 2 ** 20;
  const toEngine = await connectionsTo((await program.engine()).url);
  return {
    MB,
    files: (await readdir(`/proc/${program.pid}/fd`)).length - toEngine,
    "connections to the engine": toEngine,
    processes: (await descendants(program.pid)).length,
    "broken tabs": brokenTabs,
  };
}

/** Counts the connections to the engine. Only the server connects to it. */
async function connectionsTo(url) {
  const port = Number(new URL(url).port).toString(16).toUpperCase().padStart(4, "0");
  const established = new RegExp(`^ *\\d+: \\S+ \\S+:${port} 01 `, "gm");
  return (await readFile("/proc/net/tcp", "utf8")).match(established)?.length ?? 0;
}
