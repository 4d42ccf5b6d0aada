// The life of the real engine's process: what it inherits, when it is replaced, and how it ends.
import { chmod, readdir, readFile, realpath, rm, stat, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { expect, it, onTestFinished } from "vitest";
import { MODEL, PROVIDER } from "../tools/scripted-model/model.mjs";
import { startCloud } from "./support/cloud.ts";
import { startEmbeddedProgram } from "./support/embedded-program.ts";
import { endProcessesOf, processesWith } from "./support/processes.ts";
import { isAlive, type RunningProgram, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder, until } from "./support/server.ts";

/**
 * The engine's set-up gets this id, and the last test looks for it in the engine's providers and
 * asks its model by it. All of them have to use the same text.
 */
const GATEWAY = "ipr_01hzx3v9k2m4n6p8q0r2s4t6v9";

const SCRIPTED = { providerID: PROVIDER, modelID: MODEL };

const prompt = (text: string) => ({ parts: [{ type: "text", text }] });

/** The answer to a message in a new conversation of the first workspace. */
async function say({ call, ids }: RunningProgram, text: string, model = SCRIPTED): Promise<string> {
  const sessions = `/workspace/${ids[0]}/opencode/session`;
  const { id } = (await call("POST", sessions, { body: {} })).body;
  // This request returns only with the finished answer, whose parts the next line reads. The
  // `prompt_async` of the tests below returns before that.
  const { body } = await call("POST", `${sessions}/${id}/message`, { body: { ...prompt(text), model } });
  // A reply without parts is returned as JSON, so that a failed expectation shows the error
  // itself. An answer that has parts but no text gives an empty text instead, as `??` replaces
  // only null and undefined.
  return body.parts?.map((part: { text?: string }) => part.text ?? "").join("") ?? JSON.stringify(body);
}

it("keeps its own variables from what it starts, takes up a mended folder, and leaves no command and no library at a stop or a crash", async () => {
  const { env, requests } = await useRealEngine();
  // Others can enter it, like the system's.
  await chmod(tmpdir(), 0o755);
  // While this agent file exists, the second workspace answers with status 400. Its removal alone,
  // further down, has to be enough for a 200.
  const mistake = "work-1/.opencode/agent/mine.md";
  // The shell takes `npx` as its own name, `$0`, and runs only the text after `-c`. So the word
  // stands in the command although npx never runs, and the variables that the server was given
  // land in `seen`.
  const mcp = { mine: { type: "local", command: ["sh", "-c", "env > ~/seen", "npx"] } };
  const files = {
    [mistake]: "---\ncolor: green\n---\nHello",
    "work-0/opencode.json": JSON.stringify({ mcp }),
  };
  const server = await startEmbeddedProgram({ env, workspaces: 2, files });
  // The program is killed before what it started, so that it can't start anything anew while the
  // rest is found by its home folder and ended.
  onTestFinished(async () => {
    await server.kill("SIGKILL");
    await endProcessesOf(`HOME=${server.home}`);
  });
  const read = (name: string) => readFile(join(server.home, name), "utf8");
  const newSession = async () =>
    `/opencode/session/${(await server.request(0, "POST", "/opencode/session", {})).body.id}`;

  // The system clears away old temporary files. The engine's own folder for them needs no permission.
  const temporary = join(tmpdir(), `tidewell-${process.getuid?.()}`, "opencode");
  // Without `force`, this fails if the folder isn't there. So it also shows that the engine's
  // start had made it.
  await rm(temporary, { recursive: true });
  // Both lines go in one message. The second writes into the folder that was just removed, so it
  // works only if the folder is made again.
  const steps = `/run env > ~/in-shell\n/write ${temporary}/own.txt Hello`;
  await server.request(0, "POST", `${await newSession()}/message`, prompt(steps));
  expect(await readdir(temporary)).toEqual(["own.txt"]);
  // The mode also holds the kind of file, which the mask takes off: 0o40700 for a folder becomes
  // 0o700, which lets in its owner alone.
  expect((await stat(temporary)).mode & 0o777).toBe(0o700);
  // A command may have another user work on.
  expect(await read("in-shell")).toContain(`\nTMPDIR=${await realpath(tmpdir())}\n`);
  // The pattern asks for at least one character after the equals sign, so a variable that is set
  // but empty doesn't count. The command may see `npm_config_offline`, but no setting for fetching
  // or audits and nothing of the engine's own server.
  expect(
    (await read("in-shell")).match(/^(OPENCODE_SERVER_|npm_config_(fetch|audit|offline))\w*=.+/gm),
  ).toEqual(["npm_config_offline=true"]);
  expect((await read("seen")).match(/^(OPENCODE_SERVER_|npm_config_fetch)\w*=.+/gm)).toEqual([
    "npm_config_fetch_retries=1",
  ]);
  // This is read before the mended folder has the engine replaced, as the process with this number
  // has to end then.
  const [{ url, pid }] = JSON.parse(await read("engine-instances.json")).entries;
  // The request carries no credentials. Knowing the engine's address must not be enough to use it.
  expect((await fetch(`${url}/session`)).status).toBe(401);

  // A window sends no other request before it gets the events.
  expect((await server.request(1, "GET", "/opencode/event")).status).toBe(400);
  await rm(join(server.home, mistake));
  // No request is made between the removal and this wait, so the old engine has to go without
  // being asked. Waiting for its end also keeps it from giving the next answer.
  await until(() => !isAlive(pid));
  expect((await server.request(1, "GET", "/opencode/session")).status).toBe(200);

  // The number of this test's process becomes the fraction of a second, which makes the command
  // unique: process 4321 looks for `sleep 600.4321`. The system lists a command's arguments with a
  // zero character between them, hence the replaced space.
  const command = `sleep 600.${process.pid}`;
  const running = () => processesWith("cmdline", command.replace(" ", "\0"));
  // Looks at the last message alone, so a later request that has the recovery prompt further up
  // isn't counted a second time.
  const continued = () =>
    requests.filter(
      ({ body }) => body.tools && JSON.stringify(body.messages.at(-1)).includes(RECOVERY_PROMPT),
    );
  // Doesn't wait for the answer, so that the program can be ended in the middle of it. The
  // function it returns reads the conversation's messages as they are when it is called.
  const begin = async (text: string) => {
    const session = await newSession();
    await server.request(0, "POST", `${session}/prompt_async`, { ...prompt(text), variant: "high" });
    return async () => (await server.request(0, "GET", `${session}/message`)).body;
  };
  const talk = await begin("/talk 600000");
  await begin(`/run ${command}`);
  // At this moment the command runs and the text of the long answer is still stored as empty. The
  // stop comes then, and yet the words said so far have to be there after the restart.
  await until(async () => running().length > 0 && JSON.stringify(await talk()).includes('"text":""'));
  const libraries = async () => (await readdir(dirname(temporary))).filter((name) => name.endsWith(".so"));
  expect(await libraries()).not.toEqual([]);
  await server.kill("SIGTERM");
  // Nothing is polled here: when the stop is over, the command and the libraries have to be gone
  // already.
  expect([running(), await libraries()]).toEqual([[], []]);

  await server.start();
  // Two conversations were cut off, the long answer and the command, so two are continued.
  await until(() => continued().length === 2);
  // The messages are the person's, the answer that was cut off and its continuation. The first is
  // skipped.
  const [, cut, continuation] = await talk();
  expect(JSON.stringify(cut.parts)).toContain("Word after word.");
  expect(continuation.info.model.variant).toBe("high");

  // Waits until no conversation is busy. Otherwise the crash below could cut off more than one,
  // and the count at the end would not be 2 + 1 = 3.
  await until(
    async () => JSON.stringify((await server.request(0, "GET", "/opencode/session/status")).body) === "{}",
  );
  await begin(`/run ${command}`);
  await until(() => running().length > 0);
  const [left] = await libraries();
  // A program can't react to this signal, so what it leaves is cleared away at the next start, and
  // is looked for only after that. The new engine may have libraries of its own, so just the old
  // one's name must be missing.
  await server.kill("SIGKILL");
  await server.start();
  expect(running()).toEqual([]);
  expect(await libraries()).not.toContain(left);
  await until(() => continued().length === 3);
});

it("what the agent opens for the person outlives its command's time limit, a stop and the program; a server of its own doesn't", async () => {
  const { env } = await useRealEngine();
  const programs = await temporaryFolder();
  // Like a desktop's: it returns at once, and the editor holds whatever output it has got.
  const open = '#!/bin/sh\n[ -e "$1" ] || exit 2\ntail -f "$1" &\n';
  await writeFile(join(programs, "xdg-open"), open, { mode: 0o755 });
  // Succeeds without making anything. The agent has to be told so, although the exit status is 0.
  await writeFile(join(programs, "soffice"), "#!/bin/sh\n", { mode: 0o755 });
  const program = await startProgram({
    env: { ...env, PATH: `${programs}:${env.PATH}`, DISPLAY: ":0", TIDEWELL_APPROVAL_MODE: "auto" },
  });
  onTestFinished(() => endProcessesOf(`HOME=${program.home}`));
  // Both are the same program, told apart by the letter: `-f` is what was opened for the person,
  // `-F` the agent's server. The closing zero character ends the name, so `last.43` doesn't match
  // `last.432`.
  const opened = (file: string) => processesWith("cmdline", `tail\0-f\0${file}\0`);
  const servers = (file: string) => processesWith("cmdline", `tail\0-F\0${file}\0`);
  const serves = (file: string) => servers(file).length > 0;
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  /** Has the agent open a file and start a server. */
  const begin = async (name: string, timeout = 600_000) => {
    const file = `${name}.${process.pid}`;
    // The file has to exist first, as the `xdg-open` above ends with status 2 without it.
    await writeFile(join(program.home, "work", file), "");
    // `xdg-open` returns at once, and `tail -F` then holds the command open. So the command ends
    // only by its time limit, by a stop or with the program.
    const command = { command: `xdg-open ${file}; tail -F ${file}`, timeout, description: "Opens" };
    const { id } = (await program.call("POST", sessions, { body: {} })).body;
    const body = prompt(`/tool bash ${JSON.stringify(command)}`);
    await program.call("POST", `${sessions}/${id}/prompt_async`, { body });
    await until("the server runs", () => serves(file));
    return { id, file };
  };

  expect(await say(program, "/run xdg-open missing")).toContain("nothing was opened (exit status 2)");
  // `a.docx` is there before the conversion too, so its mere presence must not pass for a result.
  for (const name of ["a.rtf", "a.docx"]) await writeFile(join(program.home, "work", name), "Mine");
  expect(await say(program, "/run soffice --convert-to docx a.rtf")).toContain("soffice: nothing was made");
  // Each of the three ends in another way: this one by its limit of ten seconds, the next by a
  // stop, and the last with the program.
  const limited = await begin("limited", 10_000);
  const stopped = await begin("stopped");
  await program.call("POST", `${sessions}/${stopped.id}/abort`);
  await until("both servers have ended", () => !serves(stopped.file) && !serves(limited.file));
  const last = await begin("last");
  // The system ends programs in this order when its memory runs out.
  const risk = async ([pid]: number[]) => Number(await readFile(`/proc/${pid}/oom_score_adj`, "utf8"));
  // The system ends the process with the higher value sooner, so the agent's server has to go
  // before the person's open file.
  expect(await risk(opened(last.file))).toBeLessThan(await risk(servers(last.file)));
  program.kill("SIGTERM");
  await program.exit;
  await until("the last server has ended", () => !serves(last.file));
  // By now all three servers have ended, and what was opened beside each has to run on, once each.
  expect([limited, stopped, last].map(({ file }) => opened(file).length)).toEqual([1, 1, 1]);
});

it("serves an organisation's member from sign-in to sign-out, past a proxy that sees nothing of it", async () => {
  const { env } = await useRealEngine({ providers: [GATEWAY], hasCatalogue: false });
  const cloud = await startCloud();
  const proxied: unknown[] = [];
  const proxy = createServer((request, response) => {
    proxied.push(request.url);
    // A request that did come here would be noted and fail.
    response.writeHead(502).end();
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void proxy.close());
  // `NO_PROXY` names only another host. So requests to this computer would go to the proxy unless
  // the program sees to it that they don't.
  const HTTP_PROXY = `http://127.0.0.1:${Object(proxy.address()).port}`;
  const program = await startProgram({
    env: { ...env, HTTP_PROXY, NO_PROXY: "intranet.example", TIDEWELL_APPROVAL_MODE: "auto" },
  });
  const base = `/workspace/${program.ids[0]}`;
  const ask = async (method: string, path: string, body?: unknown) =>
    (await program.call(method, path, { body })).body;
  // Gives undefined while the engine doesn't know the provider. `until` can therefore wait for its
  // arrival, and later for its end.
  const gateway = async () =>
    (await ask("GET", `${base}/opencode/config/providers`)).providers.find(
      ({ id }: { id: string }) => id === GATEWAY,
    );
  const tools = `${base}/mcp/tidewell-cloud`;

  const handover = Object(await (await fetch(`${cloud.origin}/handover`)).json());
  // The handover has two halves: the session goes in first, as the host, and then the cloud's
  // entry for the tools.
  await program.call("PUT", "/orvik-session", { as: "host", body: handover.session });
  expect(await ask("POST", `${tools}/reconcile`, handover.cloud)).toMatchObject({ firstFailure: null });
  const [modelID = ""] = Object.keys((await until(gateway)).models);
  expect(await say(program, "Hello there", { providerID: GATEWAY, modelID })).toContain("Hello there");
  const health = () => ask("GET", `${tools}/health?probe=1&provider=${GATEWAY}&model=${modelID}`);
  // The new engine may still be connecting to the cloud.
  await until(async () => {
    const { phase, usableByCurrentModel } = await health();
    return phase === "ready" && usableByCurrentModel;
  });
  expect(await say(program, '/tool tidewell-cloud_search_capabilities {"query":"customer"}')).toContain(
    "briefing",
  );

  // The engine may still report the server as connected, or be connecting anew. After another attempt it only knows the
  // status.
  cloud.control("set", { tokens: { tw_mcp_at_member: "revoked" } });
  const revoked = { firstFailure: { code: "mcp_session_revoked" } };
  await until(async () => (await health()).firstFailure?.code === revoked.firstFailure.code);
  expect((await ask("POST", `${tools}/engine-refresh`, {})).health).toMatchObject(revoked);
  // The server may be giving the engine the entry once more, and only has the engine's word meanwhile.
  await until(async () => {
    const { engine, firstFailure } = await ask("GET", `${tools}/health`);
    return engine.status === "failed" && firstFailure.code === revoked.firstFailure.code;
  });

  await ask("DELETE", tools);
  await program.call("DELETE", "/orvik-session", { as: "host" });
  // The engine takes a while to lose the provider, so the last questions wait for that.
  await until(async () => !(await gateway()));
  expect(await say(program, "/tools")).not.toContain("tidewell-cloud_");
  // Reading fails if the file is missing, so it has to exist and be without this text.
  expect(await readFile(join(program.home, "data/opencode/auth.json"), "utf8")).not.toContain("tw_gw_");
  // Comes last, so that it covers everything from sign-in to sign-out.
  expect(proxied).toEqual([]);
});
