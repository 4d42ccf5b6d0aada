// The program as its users start and end it, and what it leaves behind.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { connect, isAlive, type Program, spawnProgram, startProgram } from "./support/program.ts";
import { temporaryFolder, until } from "./support/server.ts";

const firstEngine = ({ engines }: Program) => until(async () => (await engines())[0]);

test("help and version need no readable configuration, a start does and names the file", async () => {
  const home = await temporaryFolder();
  await writeFile(join(home, "server.json"), '{"port": ');
  const run = async (...args: string[]) => {
    const { exit, output } = await spawnProgram({ home, args });
    return { code: await exit, ...output };
  };
  const [help, version, start] = await Promise.all([run("--help", "--version"), run("--version"), run()]);
  expect(help).toMatchObject({ code: 0, stderr: "" });
  expect(help.stdout).toMatch(/^tidewell-server\n\nOptions:\n( {2}--.+\n)+$/);
  expect(version).toMatchObject({ code: 0, stdout: expect.stringMatching(/^\S+\n$/), stderr: "" });
  expect(start.code).toBe(1);
  expect(start.stderr).toContain(`Error: ${join(home, "server.json")} is not valid JSON\n`);
  expect(start.stderr.length).toBeLessThan(5000);
});

test("a port that is taken gives way to another one, which everybody is told", async () => {
  const first = await startProgram();
  const { port } = new URL(first.url);
  const second = await startProgram({ args: ["--port", port, "--workspace", first.home] });
  expect(second.url).not.toBe(first.url);
  const { body } = await second.call("GET", "/status");
  expect(body.server.port).toBe(Number(new URL(second.url).port));
  expect((await firstEngine(second)).env.TIDEWELL_SERVER_URL).toBe(second.url);
});

test("is healthy once its engine serves, which knows nothing of the host", async () => {
  const program = await spawnProgram({ engineStarts: [{ delayMs: 500 }] });
  const engine = await firstEngine(program);
  const url = engine.env.TIDEWELL_SERVER_URL ?? "";
  const { call } = await connect(program, url);
  expect((await call("GET", "/health", { as: "nobody" })).status).toBe(503);
  await until(async () => (await call("GET", "/health", { as: "nobody" })).status === 200);
  const port = expect.stringMatching(/^\d+$/);
  expect(engine.argv.slice(2)).toEqual(["serve", "--hostname", "127.0.0.1", "--port", port, "--cors", "*"]);
  expect(Object.values(engine.env)).not.toContain("host-token");
});

test.runIf(process.platform === "linux")("answers and logs on when standard output is full", async () => {
  const full = openSync("/dev/full", "w");
  const home = await temporaryFolder();
  const logFile = join(home, "server.log");
  const program = await spawnProgram({ home, stdout: full, env: { TIDEWELL_SERVER_LOG_FILE: logFile } });
  closeSync(full);
  const log = () => readFile(logFile, "utf8").catch(() => "");
  const [, url = ""] = await until(async () => /TideWell server listening on ([^"\s]+)/.exec(await log()));
  const { call } = await connect(program, url);
  for (const path of ["/status", "/capabilities"]) {
    expect((await call("GET", path)).status).toBe(200);
    await until(async () => (await log()).includes(`GET ${path} 200`));
  }
});

test("ends the engine of a server that was killed, and no other process", async () => {
  const killed = await startProgram();
  const { pid: orphan } = await firstEngine(killed);
  killed.kill("SIGKILL");
  await killed.exit;
  expect(isAlive(orphan)).toBe(true);

  const next = await startProgram({ home: killed.home });
  await until(() => !isAlive(orphan));
  next.kill("SIGKILL");
  await next.exit;

  // The engine ends by itself, and its process id is given to something else.
  const stranger = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "ignore" });
  onTestFinished(() => void stranger.kill("SIGKILL"));
  await once(stranger, "spawn");
  const left = (await next.engines()).at(-1);
  process.kill(left?.pid ?? 0, "SIGKILL");
  const registry = join(killed.home, "engine-instances.json");
  const records = JSON.parse(await readFile(registry, "utf8"));
  expect(records.entries).toMatchObject([{ pid: left?.pid }]);
  records.entries[0].pid = stranger.pid;
  await writeFile(registry, JSON.stringify(records));
  await startProgram({ home: killed.home });
  expect(stranger.exitCode ?? stranger.signalCode).toBeNull();
});

test.each([
  ["serves", []],
  ["starts slowly", [{ delayMs: 600_000 }]],
  ["never says that it is ready", [{ print: [] }]],
  ["does not heed a signal", [{ delayMs: 600_000, ignoreSigterm: true }]],
])("ends cleanly on SIGTERM while the engine %s", async (_case, engineStarts) => {
  const program = await spawnProgram({ engineStarts });
  const { pid } = await firstEngine(program);
  if (engineStarts.length === 0) await until(() => program.output.stdout.includes("Workspaces: "));
  program.kill("SIGTERM");
  expect(await program.exit).toBe(0);
  expect(isAlive(pid)).toBe(false);
  expect(program.output.stderr).toBe("");
});

test("a start whose engine fails leaves nothing and says why", async () => {
  const failure = { print: [["err", "no room for packages\n"]], exit: 3 };
  const program = await spawnProgram({ engineStarts: [failure] });
  expect(await program.exit).toBe(1);
  expect(program.output.stderr).toContain("no room for packages");
  expect(program.output.stdout).not.toContain("listening");
  expect((await program.engines()).filter(({ pid }) => isAlive(pid))).toEqual([]);
});
