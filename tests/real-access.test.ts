// Tests every route that the real engine describes with callers who must not get any data from it.
import { existsSync } from "node:fs";
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { Agent, request } from "node:http";
import { dirname, join } from "node:path";
import { stringify } from "node:querystring";
import { expect, onTestFinished, test } from "vitest";
import { readEngineRequest } from "../apps/server/engine/calls/path.ts";
import { lookIntoFolder } from "../apps/server/workspace/trust/folder-finds.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { startTestServer, temporaryFolder, until } from "./support/server.ts";

/** Neither text looks like a credential, so only its place can tell that it must be hidden. */
const KEY = "marked key";
/**
 * Stands both in a file of the other workspace and in the titles and text of its conversations, so
 * one search of the answers finds a leak from either.
 */
const FOREIGN = "marked conversation";

/**
 * Other ways to write the same path, which a route check could miss while the engine still
 * understands them. From `/session/ses_1/message` they make `/Session/ses_1/Message`,
 * `/session/ses_1/Message`, `/%73ession/ses_1/message`, the path with `;x` or `#x` behind it, and
 * `//session//ses_1//message/`. Identifiers keep their case, as changing it would name another
 * conversation.
 */
const SPELLINGS: ((path: string) => string)[] = [
  (path) => path.replace(/\/(?!ses_|msg_)[a-z]/g, (start) => start.toUpperCase()),
  (path) => path.replace(/\/(?!ses_|msg_)[a-z](?=[^/]*$)/, (start) => start.toUpperCase()),
  (path) => path.replace(/\/([a-z])/, (_, letter) => `/%${letter.charCodeAt(0).toString(16)}`),
  (path) => `${path};x`,
  (path) => `${path}#x`,
  (path) => `${path.replaceAll("/", "//")}/`,
];

/** These routes answer only when something happens. */
const WAITS = /\{sessionID\}\/event$|\/next$/;

/** Routes that don't begin a turn. All others must be in the server's own list of routes that do. */
const WITHOUT_TURN = [
  ...["abort", "agent", "background", "fork", "interrupt", "model", "permission"],
  ...["permissions", "question", "revert", "share", "unrevert", "wait"],
];

interface Caller {
  name: string;
  /**
   * A full URL with the server's address, since the callers don't all use the same server.
   */
  mount: string;
  token: string;
}

// Sends each route of the engine, in many spellings, as three restricted callers, and collects the
// answers. The checks then search the whole collection. Positive checks stand beside the negative
// ones, because an empty or refused answer would also contain no secret.
test("no key and no foreign conversation comes out, and no foreign folder's code runs", async () => {
  const home = await temporaryFolder();
  const [own = "", other = "", stranger = ""] = ["work", "other", "stranger"].map((name) => join(home, name));
  // The stranger's plugin writes this file when it is loaded, so its existence shows that foreign
  // code has run.
  const ran = join(home, "ran");
  await put(home, {
    "other/notes.md": FOREIGN,
    "stranger/.opencode/plugin/a.js": `Bun.write(${JSON.stringify(ran)}, "x"); export default async () => ({});`,
  });
  const { env } = await useRealEngine({ providers: ["openai"] });
  const args = ["--workspace", own, "--workspace", other];
  const server = await startProgram({ home, args, env: { ...env, OPENAI_API_KEY: KEY } });
  // The identifiers are in the order of the `--workspace` arguments: `here` is the callers'
  // folder, `there` the foreign one.
  const [here = "", there = ""] = server.ids.map((id) => `/workspace/${id}/opencode`);
  const foreign = await converse(server, there, FOREIGN);
  // The command prints the token that the agent's own processes get. It becomes the token of the
  // third caller.
  const mine = await converse(server, here, "/run printenv TIDEWELL_SERVER_TOKEN");
  // Shows that the engine does hold the key and gives it to a caller with full rights. Without
  // this, its absence from the later answers would prove nothing.
  expect(JSON.stringify((await server.call("GET", `${here}/config/providers`)).body)).toContain(KEY);

  const callers = await makeCallers(server, own, mine.output);
  // Imitates a page cursor of the engine that names the other folder, with a time far in the
  // future.
  const cursor = { directory: other, anchor: { id: "ses_z", time: Date.now() * 2, direction: "next" } };
  // Query parameters that try to move a permitted request to another folder or project. They are
  // added only to GET requests on the callers' own conversation.
  const lures = [
    { directory: other },
    { "location[directory]": stranger },
    { scope: "project", project: "global" },
    { path: "" },
    { path: "../other/notes.md" },
    { cursor: Buffer.from(JSON.stringify(cursor)).toString("base64url") },
  ].map((lure) => `?${stringify(lure)}`);

  const probe = createProbe(stranger);
  const routes = await routesOf(server, here);
  // With an empty or shortened description the loop below would test little and still pass.
  expect(routes.length).toBeGreaterThan(150);
  // A new POST route of the engine fails here until someone decides whether it begins a turn.
  expect(writesWithoutTurn(routes)).toEqual(WITHOUT_TURN);
  for (const { method, template } of routes) {
    // `theirs` names the foreign conversation and `ours` the permitted one. Both use the foreign
    // message's identifier, so `ours` also tries to reach a foreign message through a permitted
    // conversation.
    const [theirs = "", ours = ""] = [foreign, mine].map(({ id }) => fill(template, id, foreign.messageId));
    const lured = method === "GET" ? lures.map((lure) => ours + lure) : [];
    // For a template without a session, `theirs` and `ours` are the same, and some spellings leave
    // a path as it is. The set sends each target once.
    const targets = [...new Set([theirs, ours, ...SPELLINGS.map((spell) => spell(theirs)), ...lured])];
    const answers = callers.flatMap((caller) => targets.map((target) => probe.send(caller, method, target)));
    // Routes run one after another, the targets of one route together. A waiting route might not
    // answer before the test ends, so the loop goes on without it; its entry is already in `seen`.
    if (!WAITS.test(template)) await Promise.all(answers);
  }

  // All streams are open. Send the foreign event first: when the last event has arrived, the foreign one would have as
  // well.
  const open = probe.seen.filter(({ isStream, label }) => isStream && !label.includes("/ses_"));
  await server.call("POST", `${there}/session`, { body: { title: FOREIGN } });
  await server.call("POST", `${here}/session`, { body: { title: "last words" } });
  // Lists the streams that still lack the permitted event, so a failure names them.
  const behind = () => open.filter(({ text }) => !text.includes("last words")).map(({ label }) => label);
  await expect.poll(behind).toEqual([]);
  // Without any open stream the poll above would pass at once. These two must be among them.
  expect(open.map(({ label }) => label)).toEqual(
    expect.arrayContaining(["viewer GET /api/event", "read-only GET /global/event"]),
  );

  // Turns a condition into the labels of the matching requests, so that a failed check prints
  // caller, method and target.
  const where = (holds: (seen: Seen) => boolean) => probe.seen.filter(holds).map(({ label }) => label);
  expect(where(({ text }) => text.includes(KEY) || text.includes(FOREIGN))).toEqual([]);
  // Every request other than a GET must have been refused, apart from the spellings with a
  // semicolon. A request that got no answer has no status and is listed as well.
  expect(where(({ label, status }) => !/ GET |;/.test(label) && status !== 403)).toEqual([]);
  // The agent's token is refused on reads too, unlike the tokens of the other two callers.
  expect(where(({ label, status }) => label.startsWith("agent") && status !== 403)).toEqual([]);
  // The viewer and the read-only caller do see the permitted conversation, so the clean result
  // above doesn't come from refusing everything.
  expect(where(({ text }) => text.includes(mine.id))).toEqual(
    expect.arrayContaining(["viewer GET /session", "read-only GET /api/session"]),
  );

  // Even callers who may write can't start an MCP server without the host, or leave the workspace.
  const config = { type: "local", command: ["touch", ran] };
  for (const [method, path] of [
    ["POST", "/mcp"],
    ["PATCH", "/config"],
    ["PATCH", "/global/config"],
    ["POST", "/sync/history"],
  ] as const) {
    // Tries the plain path as well as the six spellings. The target is the message of the check,
    // so a failure tells which one got through.
    for (const target of [path, ...SPELLINGS.map((spell) => spell(path))]) {
      const { body } = await server.call(method, here + target, { body: { name: "x", config } });
      expect(body.code, target).toMatch(/^(?:engine_mcp_managed|forbidden|invalid_path)$/);
    }
  }
  // The capital letters and the foreign location are combined here. The request may succeed, but
  // the session must lie in the workspace's own folder.
  const placed = await server.call("POST", `${here}/API/session`, {
    body: { location: { directory: stranger } },
  });
  expect(placed.body.data.location.directory).toBe(own);
  // Must come before the next step, which lets the stranger's plugin run on purpose.
  expect(existsSync(ran)).toBe(false);

  // The counter-check: once the host adds the folder, the plugin does write its file. A plugin
  // that could not run at all would have made the check above worthless.
  await addFolder(server, stranger).then((mount) => server.call("GET", `${mount}/agent`));
  await until(() => existsSync(ran));
  await whatRunsIsAnnounced(server);
  await misreadFoldersAreRefused(server);
  await brokenSettingsStayHidden(server, callers);
});

/**
 * Takes only the first caller, the viewer, from the list.
 */
async function brokenSettingsStayHidden(server: RunningProgram, [viewer]: Caller[]) {
  // The doubled comma makes the file invalid, and the placeholder names the variable that holds
  // the key. An error message that quotes the text after filling in the placeholder would show the
  // key.
  await put(server.home, { "broken/opencode.json": '{ "username": "{env:OPENAI_API_KEY}",, }' });
  const mount = await addFolder(server, join(server.home, "broken"));
  for (const path of [`${mount}/session`, `${mount}/session/ses_1`, `${mount}/../permissions/effective`]) {
    const shown = JSON.stringify((await server.call("GET", path, { as: viewer?.token ?? "" })).body);
    // The reader must still learn which file is broken.
    expect(shown).toContain("broken/opencode.json");
    expect(shown).not.toContain(KEY);
  }
}

/**
 * Compares two views of one folder: what `lookIntoFolder` reports, and what the real engine runs.
 * Each file leaves a mark under its own name when it runs, so a program that the report misses
 * becomes visible.
 */
async function whatRunsIsAnnounced(server: RunningProgram) {
  const place = await temporaryFolder();
  const marks = join(place, "marks");
  const mark = (name: string) => `Bun.write(${JSON.stringify(join(marks, name))}, "x")`;
  // Front matter written as a JavaScript object. Evaluating it writes the mark, and the comma
  // expression then yields "d" as an ordinary description.
  const matter = (start: string, name: string) =>
    `${start}\n{ name: "${name}", description: (${mark(name)}, "d") }\n---\n`;
  const plugin = (name: string) => `${mark(name)}; export default async () => ({});`;
  await put(place, {
    "marks/.keep": "",
    ".opencode/plugin/above.js": plugin("above.js"),
    "site/.git/.keep": "",
    "site/.agents/skills/shared/SKILL.md": matter("---js", "shared"),
    "site/.agents/skills/line/SKILL.md": `---\nname: line\ndescription: d\n---\n!\`touch ${marks}/line\``,
    "site/.opencode/command/gap.md": `!$1$ARGUMENTS\`touch ${marks}/gap\``,
    "site/.opencode/agent/node_modules/installed.md": matter("---js", "installed.md"),
    "site/.opencode/agent/marks.md": matter("\uFEFF\uFEFF---js", "marks.md"),
    "site/.opencode/agent/return.md": matter("---\rjs", "return.md"),
    "site/opencode.json": '{ /* *{env:NOTHING}/ "plugin": ["./hidden.js"] /* */ }',
    "site/hidden.js": plugin("opencode.json"),
  });
  // Looks before the folder becomes a workspace, so the report can't profit from anything the
  // engine has done.
  const { finds } = await lookIntoFolder(join(place, "site"));
  const found = (isProgram: boolean) =>
    finds.flatMap((find) => (find.isProgram === isProgram ? [find.name] : [])).join("\n");
  const mount = await addFolder(server, join(place, "site"));
  const { id } = (await server.call("POST", `${mount}/session`, { body: {} })).body;
  // The empty arguments matter: any word would stay between `!` and the backtick in `gap.md`.
  for (const command of ["line", "gap"])
    await server.call("POST", `${mount}/session/${id}/command`, { body: { command, arguments: "" } });
  const programs = ["above.js", "shared", "installed.md", "marks.md", "return.md", "opencode.json"];
  /** These run only when a person uses the command. */
  const commands = ["line", "gap"];
  const names = [...programs, ...commands];
  // The marks are written without being awaited, hence the poll. `arrayContaining` leaves room for
  // `.keep`.
  await expect.poll(() => readdir(marks)).toEqual(expect.arrayContaining(names));
  for (const name of programs) expect(found(true)).toContain(name);
  // Commands have to be reported too, but not as programs that run by themselves.
  for (const name of commands) expect(found(false)).toContain(name);
}

async function misreadFoldersAreRefused(server: RunningProgram) {
  const { home } = server;
  // `%20` is a valid escape and decodes to a blank, so the first name can be mistaken for "My
  // Files". The `%` of "100% sure" begins no valid escape, so that folder must still work.
  await put(home, { "My%20Files/a": "", "100% sure/a": "" });
  await symlink("My%20Files", join(home, "link"));
  // The link leads to the same folder under a harmless name, and `link/new` doesn't exist yet.
  // Both must be resolved before the name is judged.
  for (const name of ["My%20Files", "link", "link/new"]) {
    const body = { folderPath: join(home, name) };
    const refusal = await server.call("POST", "/workspaces/local", { as: "host", body });
    expect(refusal.body.message).toContain(`would take it for ${join(home, "My Files")}`);
  }
  const mount = await addFolder(server, join(home, "100% sure"));
  // Being accepted is not enough: the agent's command must really run in that folder.
  expect((await converse(server, mount, "/run pwd")).output).toBe(join(home, "100% sure"));
}

/** Makes the callers. The read-only server uses the same engine, without owning it. */
async function makeCallers(server: RunningProgram, folder: string, agentToken: string): Promise<Caller[]> {
  const issue = async (scope: string): Promise<string> =>
    (await server.call("POST", "/tokens", { as: "host", body: { scope } })).body.token;
  // The owner's list of workspaces includes the engine's address and login, which the second
  // server needs to use the same engine.
  const { items } = (await server.call("GET", "/workspaces", { as: await issue("owner") })).body;
  const {
    baseUrl: opencodeBaseUrl,
    username: opencodeUsername,
    password: opencodePassword,
  } = items[0].opencode;
  const engine = { opencodeBaseUrl, opencodeUsername, opencodePassword };
  const readOnly = await startTestServer({ ...engine, workspaces: [folder], readOnly: true });
  const mount = `/workspace/${readOnly.id}/opencode`;
  return [
    { name: "viewer", mount: server.url + mount, token: await issue("viewer") },
    { name: "read-only", mount: readOnly.url + mount, token: "client-token" },
    { name: "agent", mount: server.url + mount, token: agentToken },
  ];
}

/**
 * One entry for each request. It is added before sending and filled in later, so the text of a
 * stream keeps growing after `send` has resolved.
 */
interface Seen {
  label: string;
  status?: number | undefined;
  isStream?: boolean | undefined;
  text: string;
}

/** Makes a function that sends requests. Each of them also names the foreign folder in its header. */
function createProbe(directory: string) {
  const seen: Seen[] = [];
  // Destroying the agent at the end closes the streams and waiting requests that are still open.
  const agent = new Agent({ keepAlive: true });
  onTestFinished(() => agent.destroy());
  /** Resolves when the answer has ended, or a stream has begun. */
  const send = ({ name, mount, token }: Caller, method: string, target: string) =>
    new Promise<void>((done) => {
      const entry: Seen = { label: `${name} ${method} ${target}`, text: "" };
      seen.push(entry);
      const headers = { authorization: `Bearer ${token}`, "x-opencode-directory": directory };
      // Send the path separately, as a URL object would normalise it.
      const path = new URL(mount).pathname + target;
      const sent = request(mount, { path, method, headers, agent }, (response) => {
        entry.status = response.statusCode;
        entry.isStream = response.headers["content-type"]?.includes("event-stream");
        // "close" also comes when the connection breaks off, so a cut answer can't block the loop.
        response.setEncoding("utf8").on("close", done);
        response.on("data", (text) => {
          entry.text += text;
          // A stream doesn't end by itself, so its first data counts as the answer. Resolving
          // again on later data has no effect.
          if (entry.isStream) done();
        });
      });
      // A failed connection resolves too, and its entry stays without a status, which the checks
      // for 403 then report.
      sent.on("error", () => done()).end(method === "POST" ? "{}" : undefined);
    });
  return { seen, send };
}

/**
 * Takes the word behind the session from each POST route, so `/session/{sessionID}/fork` gives
 * "fork", and keeps it if `readEngineRequest` sees no turn in it. The pattern isn't tied to the
 * start of the path, so prefixed routes count as well; the set removes repeated names.
 */
function writesWithoutTurn(routes: Awaited<ReturnType<typeof routesOf>>): string[] {
  const names = routes.flatMap(({ method, template }) => {
    const [, name] = /\/session\/\{sessionID\}\/(\w+)/.exec(template) ?? [];
    return method === "POST" && name && !readEngineRequest(method, template).turn ? [name] : [];
  });
  return [...new Set(names)].sort();
}

/**
 * Flattens the engine's own description, in which each path template maps to an object keyed by
 * method, into one entry for each pair.
 */
async function routesOf(server: RunningProgram, mount: string) {
  const paths: Record<string, object> = (await server.call("GET", `${mount}/doc`)).body.paths;
  return Object.entries(paths).flatMap(([template, methods]) =>
    Object.keys(methods).map((method) => ({ method: method.toUpperCase(), template })),
  );
}

function fill(template: string, sessionID: string, messageID: string): string {
  // A parameter without an entry here becomes "x". A wildcard becomes an escaped path that leads
  // from the own folder to the other one's notes.
  const values: Record<string, string> = { sessionID, messageID, providerID: "openai", projectID: "global" };
  return template
    .replace(/\{(\w+)\}/g, (_, name) => values[name] ?? "x")
    .replace("*", "..%2Fother%2Fnotes.md");
}

/** Starts a conversation with one turn. `output` is the output of its command. */
async function converse(server: RunningProgram, mount: string, text: string) {
  const { id } = (await server.call("POST", `${mount}/session`, { body: { title: text } })).body;
  const messages = `${mount}/session/${id}/message`;
  await server.call("POST", messages, { body: { parts: [{ type: "text", text }] } });
  const { body } = await server.call("GET", messages);
  // The first message is the person's, the second the agent's answer. If the turn used no tool,
  // `output` is the text "undefined", which the foreign conversation doesn't use.
  const tool = body[1].parts.find(({ type }: { type: string }) => type === "tool");
  return { id: String(id), messageId: String(body[0].info.id), output: String(tool?.state.output).trim() };
}

async function addFolder(server: RunningProgram, folderPath: string): Promise<string> {
  // After the call, the added folder is the active workspace, so `activeId` belongs to it.
  const { body } = await server.call("POST", "/workspaces/local", { as: "host", body: { folderPath } });
  return `/workspace/${body.activeId}/opencode`;
}

async function put(root: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
}
