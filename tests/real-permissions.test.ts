// What a person decides holds in the real engine: run modes, answers to its requests, a stop, a deletion.
import { existsSync } from "node:fs";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { executeDesktopAutomation } from "../apps/desktop/automation-runner/local-execution.ts";
import { MODEL, PROVIDER } from "../tools/scripted-model/model.mjs";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, isReady, shows } from "./support/page.ts";
import { isAlive, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder, until } from "./support/server.ts";

const tool = (name: string, input: object) => `/tool ${name} ${JSON.stringify(input)}`;

async function startWebsite() {
  const visits: string[] = [];
  const server = createServer((request, response) => {
    visits.push(request.url ?? "");
    response.end("A page");
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return { visits, url: `http://127.0.0.1:${Object(server.address()).port}` };
}

test("in each run mode the agent does what the window says", async () => {
  const [{ env, requests }, site] = await Promise.all([useRealEngine(), startWebsite()]);
  const desktop = await startDesktop({ env, files: { "outside.md": "Beyond the folder" } });
  const page = await desktop.page();
  await isReady(page);
  const file = (name: string) => join(desktop.home, "Velmora Chat", name);
  const card = (text: string) =>
    until(`a card shows ${text}`, async () =>
      String(await page.evaluate('document.querySelector(".requests")?.innerText')).includes(text),
    );
  const hasNoCard = () => until(() => page.evaluate('!document.querySelector(".requests .card")'));
  const work = (name: string) =>
    [
      `/write ${name}.md needle-${name}`,
      `/run for f in a b; do > $f; done > ${name}.txt`,
      tool("grep", { pattern: `needle-${name}` }),
      tool("webfetch", { url: `${site.url}/${name}` }),
      `/read ${join(desktop.home, "outside.md")}`,
    ].join("\n");
  const done = (name: string) => ({
    write: existsSync(file(`${name}.md`)),
    command: existsSync(file(`${name}.txt`)),
    search: JSON.stringify(requests).includes(`Line 1: needle-${name}`),
    fetch: site.visits.includes(`/${name}`),
  });
  const all = { write: true, command: true, search: true, fetch: true };

  await shows(page, "Here the agent changes files and runs commands without asking.");
  await ask(page, work("usual"));
  await card("work outside this folder");
  expect(done("usual")).toEqual(all);
  await click(page, "Stop");
  await hasNoCard();

  await click(page, "New conversation");
  await click(page, "Ask before everything");
  await shows(page, "Here the agent asks before it changes files or runs commands.");
  await click(page, "New conversation");
  await ask(page, work("asked"));
  const steps = [
    ["write", `${file("asked.md")}\n`, "+needle-asked"],
    ["command", "\nfor f in a b; do > $f; done > asked.txt\n", '"Always allow" holds for this line, in this'],
    ["search", "search in files", "needle-asked"],
    ["fetch", `${site.url}/asked`],
  ] as const;
  for (const [step, ...texts] of steps) {
    for (const text of texts) await card(text);
    if (step === "search") {
      // Reload the page, so that it hasn't got the event with the request.
      await page.evaluate("globalThis.isOld = true; location.reload()");
      await until(() => page.evaluate("!globalThis.isOld").catch(() => false));
      await card("search in files");
    }
    expect(done("asked")[step]).toBe(false);
    await click(page, "Allow once");
  }
  await card("work outside this folder");
  expect(done("asked")).toEqual(all);
  await click(page, "Reject");
  await until(() => page.evaluate(`!document.querySelector('[aria-label="Stop"], .requests .card')`));
  await click(page, "New conversation");
  await ask(page, "/run rm asked.md");
  await card("rm asked.md");
  await click(page, "Always allow");
  await until(() => !existsSync(file("asked.md")));

  await click(page, "New conversation");
  await click(page, "Permissions …");
  await shows(page, "Work outside the folder\nAsks");
  await clickElement(page, "Don't ask", 'document.querySelectorAll("[name=mode]")[2]');
  await shows(page, "Work outside the folder\nAllowed");
  await page.press("Escape");
  await shows(page, "Here the agent changes files and runs commands without asking.");
  await click(page, "New conversation");
  await ask(page, work("free"));
  await shows(page, "Beyond the folder");
  expect(done("free")).toEqual(all);

  await click(page, "New conversation");
  await click(page, "Ask before everything");
  await shows(page, "Here the agent asks before it changes files or runs commands.");
  // A new choice takes back what was always allowed.
  await click(page, "/run rm asked.md");
  await ask(page, "/run rm free.md");
  await card("rm free.md");
});

test("narrower rules outlast a run mode, and a turn that has ended leaves nothing waiting", async () => {
  const [{ env }, home] = await Promise.all([useRealEngine(), temporaryFolder()]);
  await mkdir(join(home, "config/opencode"), { recursive: true });
  const permission = { bash: { "rm *": "deny", "sleep *": "allow", "echo *": "allow" }, task: "allow" };
  await writeFile(join(home, "config/opencode/opencode.json"), JSON.stringify({ permission }));
  // Open the folder by a link, as the engine's events name its real path.
  await symlink(join(home, "work"), join(home, "link"));
  const args = ["--workspace", join(home, "link"), "--approval", "auto"];
  const program = await startProgram({ env, home, args });
  const base = `/workspace/${program.ids[0]}`;
  const call = async (method: string, path: string, body?: object) => {
    const answer = await program.call(method, `${base}${path}`, { body });
    expect(answer.status, JSON.stringify(answer.body)).toBeLessThan(300);
    return answer.body;
  };
  const begin = async (text: string, { agent = "tidewell", verb = "prompt_async" } = {}) => {
    const session = `/opencode/session/${(await call("POST", "/opencode/session", { title: "Test" })).id}`;
    await call("POST", `${session}/${verb}`, { agent, parts: [{ type: "text", text }] });
    return session;
  };
  const waiting = async () => [
    ...(await call("GET", "/opencode/permission")),
    ...(await call("GET", "/opencode/question")),
  ];
  const asked = () => until("the agent asks", async () => (await waiting())[0]);
  const activity = async () => (await program.call("GET", "/runtime/activity", { as: "host" })).body;
  const file = (name: string) => join(home, "work", name);

  expect(await call("GET", "/permissions/mode")).not.toHaveProperty("isHeldBack");
  const chosen = await call("PUT", "/permissions/mode", { mode: "run-everything" });
  expect(chosen).toMatchObject({ mode: "run-everything", isHeldBack: true });
  await begin("/write kept.md text\n/run rm kept.md", { verb: "message" });
  for (const agent of ["plan", "explore"]) await begin("/write planned.md text", { agent, verb: "message" });
  expect([existsSync(file("kept.md")), existsSync(file("planned.md"))]).toEqual([true, false]);
  expect((await call("GET", "/permissions/effective")).rows).toMatchObject([
    { key: "shell", action: "allow", source: "workspace", exceptions: 1 },
    ...["edit", "web", "mcp", "outside_folders"].map((key) => ({
      key,
      action: "allow",
      source: "workspace",
    })),
    // The engine's own rules for these files no longer apply.
    { key: "env_files", action: "allow", exceptions: 0 },
    { key: "doom_loop", action: "allow" },
  ]);

  await call("PUT", "/permissions/mode", { mode: "approve" });
  const question = { question: "Which?", header: "Choice", options: [{ label: "This", description: "" }] };
  const handOver = tool("task", {
    description: "Part",
    prompt: "/write late.md text",
    subagent_type: "general",
  });
  for (const [text, method, ending] of [
    ["/write late.md text", "POST", "/abort"],
    [tool("glob", { pattern: "*.md" }), "POST", "/abort"],
    [tool("question", { questions: [question] }), "POST", "/abort"],
    [handOver, "POST", "/abort"],
    [handOver, "DELETE", ""],
  ] as const) {
    const session = await begin(text);
    await asked();
    expect(await activity()).toMatchObject({ verdict: "busy", waitingRequests: 1 });
    await call(method, `${session}${ending}`);
    expect(await waiting(), text).toEqual([]);
    expect(await activity()).toMatchObject({ verdict: "idle" });
  }

  const running = await begin("/run echo $$ > pid; sleep 600");
  const pid = await until(async () => Number(await readFile(file("pid"), "utf8").catch(() => "")));
  await call("DELETE", running);
  await until(() => !isAlive(pid));

  const automate = (instructions: string, { modelId = MODEL, timeoutMs = 60_000, fetchImpl = fetch } = {}) =>
    executeDesktopAutomation(
      { automationName: "Brief", instructions, model: { providerId: PROVIDER, modelId }, timeoutMs },
      {
        getLocalRuntime: async () => ({ baseUrl: program.url, token: "client-token" }),
        fetchImpl,
        signal: new AbortController().signal,
      },
    ).catch((error: unknown) => error);
  expect(await automate("/run echo fine\n/say Done")).toMatchObject({ resultSummary: "Done" });
  expect(await automate("Hello", { modelId: "gone-1.5" })).toMatchObject({
    code: "model_access_lost",
    message: expect.stringContaining("scripted/gone-1.5 is no longer available"),
  });
  const refused = automate("/run echo fine\n/write late.md text");
  await call("POST", `/opencode/permission/${(await asked()).id}/reply`, { reply: "reject" });
  expect(await refused).toMatchObject({
    message: expect.stringMatching(/before its work was done.*rejected/),
  });
  // The limit begins with the answer to the prompt, so it ends while the agent waits for the person.
  const fetchImpl: typeof fetch = async (url, init) => {
    const response = await fetch(url, init);
    if (String(url).endsWith("/prompt_async")) await asked();
    return response;
  };
  expect(await automate("/write late.md text", { timeoutMs: 1, fetchImpl })).toMatchObject({
    message: "Desktop Automation execution timed out",
  });
  await until(async () => (await activity()).verdict === "idle");
  expect(existsSync(file("late.md"))).toBe(false);
});

test("'Always allow' lasts for a line with a variable in front, and for a program's name in quotes", async () => {
  const [{ env }, home] = await Promise.all([useRealEngine(), temporaryFolder()]);
  await mkdir(join(home, "work"));
  await writeFile(join(home, "work/my tool"), "#!/bin/sh\necho $N$1 >> done.txt\n", { mode: 0o755 });
  const options = { env, home, args: ["--workspace", join(home, "work"), "--approval", "auto"] };
  let program = await startProgram(options);
  const call = async (method: string, path: string, body?: object) =>
    (await program.call(method, `/workspace/${program.ids[0]}${path}`, { body })).body;
  await call("PUT", "/permissions/mode", { mode: "approve" });
  const session = `/opencode/session/${(await call("POST", "/opencode/session", { title: "Test" })).id}`;
  const prompt = (line: string) => ({ parts: [{ type: "text", text: `/run ${line}` }] });
  const runs = (line: string) => call("POST", `${session}/message`, prompt(line));
  const asks = async (line: string, reply: string) => {
    await call("POST", `${session}/prompt_async`, prompt(line));
    const asked = await until(line, async () => (await call("GET", "/opencode/permission"))[0]);
    await call("POST", `/opencode/permission/${asked.id}/reply`, { reply });
    await until(async () => Object.keys(await call("GET", "/opencode/session/status")).length === 0);
  };
  await asks("N=1 sh 'my tool' a", "always");
  await runs("N=1 sh 'my tool' a");
  await asks("N=2 sh 'my tool' a", "reject");
  await asks('"./my tool" b', "always");
  await runs('"./my tool" c');
  await asks("x=$'a[\\x24(echo hidden >> done.txt)]'; [[ x -eq 0 ]]", "reject");
  program.kill("SIGTERM");
  await program.exit;
  program = await startProgram(options);
  await runs("N=1 sh 'my tool' a");
  await runs('"./my tool" d');
  expect(await readFile(join(home, "work/done.txt"), "utf8")).toBe("1a\n1a\nb\nc\n1a\nd\n");
});
