// The program as its users start and end it, and what it leaves behind.
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { chown, lstat, mkdir, readFile, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { dirname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { connect, isAlive, type Program, spawnProgram, startProgram } from "./support/program.ts";
import { temporaryFolder, until } from "./support/server.ts";

/**
 * Waits for the first engine record, which carries its pid, arguments and environment. It can be
 * used before the server itself is ready.
 */
const firstEngine = ({ engines }: Program) =>
  until("an engine was started", async () => (await engines())[0]);

test("help and version need no readable configuration, a start does and names the file", async () => {
  const home = await temporaryFolder();
  // JSON that breaks off, so any run that reads the configuration has to fail.
  await writeFile(join(home, "server.json"), '{"port": ');
  const run = async (...args: string[]) => {
    const { exit, output } = await spawnProgram({ home, args });
    // The exit is awaited before output is spread, as properties are evaluated in order. The other
    // way round, the copy could miss what was printed last.
    return { code: await exit, ...output };
  };
  // Given both options, the program prints the help and not the version. All three runs share the
  // damaged file, which only the last one minds.
  const [help, version, start] = await Promise.all([run("--help", "--version"), run("--version"), run()]);
  expect(help).toMatchObject({ code: 0, stderr: "" });
  expect(help.stdout).toMatch(/^tidewell-server\n\nOptions:\n( {2}--.+\n)+$/);
  expect(version).toMatchObject({ code: 0, stdout: expect.stringMatching(/^\S+\n$/), stderr: "" });
  expect(start.code).toBe(1);
  const path = join(home, "server.json");
  // Compared as a whole, so a stack trace or a second line would fail the test.
  expect(start.stderr).toBe(`${path} is not valid JSON; correct the file or move it away.\n`);
});

test("a start that fails says so in one sentence, after what it did not understand", async () => {
  const home = await temporaryFolder();
  // 53 characters repeated 20 times make 1060 bytes, well past SQLite's header of 100, so the file
  // is judged by its content and not as too short.
  await writeFile(
    join(home, "runtime.sqlite"),
    "no database at all, but longer than the header of one".repeat(20),
  );
  // Three mistakes are mixed with valid options. The value after the misspelt option isn't
  // repeated in the output, where a real token could otherwise end up.
  const args = [
    "--workspace",
    home,
    "--approval",
    "never",
    "--workspace",
    "site",
    "--tokn",
    "hidden",
    "--port=1",
  ];
  const { exit, output } = await spawnProgram({ home, args });
  expect(await exit).toBe(1);
  // Warnings come in the order of the arguments and the fatal sentence comes last. The empty
  // string is what split leaves after the final line break.
  expect(output.stderr.split("\n")).toEqual([
    '--approval is either manual or auto, not "never"; it is ignored.',
    "Unknown option --tokn is ignored; --help lists the options.",
    '--port takes its value as the next argument; "=" is not understood.',
    expect.stringMatching(/runtime\.sqlite is damaged; put back a copy, or move it away .*\.$/),
    "",
  ]);
});

test("says what will not do as it was meant, and starts without it", async () => {
  const home = await temporaryFolder();
  const missing = join(home, "missing");
  const damaged = join(home, "env.json");
  // The comma before the closing brace makes this invalid JSON.
  await writeFile(damaged, '{"variables": [],}');
  await writeFile(join(home, "token"), "a-token-of-a-good-length\n");
  // The host token breaks two rules at once: 9 characters are fewer than 16, and "ü" isn't ASCII.
  // The token from the file is fine, so each message has to name the host token alone.
  const env = { TIDEWELL_WEB_ROOT: missing, TIDEWELL_ENV_STORE: damaged, TIDEWELL_HOST_TOKEN: "schlüssel" };
  const args = ["--workspace", home, "--token-file", join(home, "token")];
  const program = await spawnProgram({ home, env, args });
  await until(() => program.output.stdout.includes("Workspaces: "));
  const lines = program.output.stdout.split("\n");
  const told = (text: string) => lines.filter((line) => line.includes(text));
  expect(told("can be guessed")).toEqual([expect.stringContaining("The host token has fewer than 16")]);
  expect(told("other characters than ASCII")).toEqual([expect.stringContaining("The host token")]);
  expect(told(missing)).toHaveLength(1);
  expect(told(damaged)).toEqual([expect.stringMatching(/invalid JSON.*; correct the file or move it away/)]);
  const [, url = ""] = /server listening on (\S+)/.exec(program.output.stdout) ?? [];
  // The server answers although its web root is missing; a 404 is still a response.
  expect((await fetch(`${url}/nothing`)).status).toBe(404);
  // The damaged store has to stay as it was, so that the person can correct it.
  expect(await readFile(damaged, "utf8")).toBe('{"variables": [],}');
});

test("an unexpected failure ends the program, but not without its engine", async () => {
  const fail = "process.on('SIGUSR2', () => { throw new Error('planted') })";
  // Node splits NODE_OPTIONS at spaces, so the code is encoded to stay one data URL. The handler
  // throws outside any request, where nothing in the program catches it.
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(fail)}`;
  const program = await startProgram({ env: { NODE_OPTIONS } });
  const { pid } = await firstEngine(program);
  program.kill("SIGUSR2");
  expect(await program.exit).toBe(1);
  expect(program.output.stderr).toContain("planted");
  // Checked without polling: the engine has to be gone by the time the program has exited.
  expect(isAlive(pid)).toBe(false);
});

test("a port that is taken gives way to another one, which everybody is told", async () => {
  const first = await startProgram();
  const { port } = new URL(first.url);
  // The first program still holds this port, so the second has to find another one.
  const second = await startProgram({ args: ["--port", port, "--workspace", first.home] });
  expect(second.url).not.toBe(first.url);
  expect(second.output.stdout).toContain(`Port ${port} is taken`);
  const { body } = await second.call("GET", "/status");
  expect(body.server.port).toBe(Number(new URL(second.url).port));
  // The engine has to be given the address in use, not the one asked for, or its calls would reach
  // the first program.
  expect((await firstEngine(second)).env.TIDEWELL_SERVER_URL).toBe(second.url);
});

test("is healthy once its engine serves, which knows no token of a person", async () => {
  // The engine holds back until a file named "go" appears in its folder. spawnProgram is used
  // because it doesn't wait for a server that is ready.
  const program = await spawnProgram({ engineStarts: [{ waitsFor: "go" }] });
  const engine = await firstEngine(program);
  // The address is taken from the engine's environment, which has it before the server is healthy.
  const url = engine.env.TIDEWELL_SERVER_URL ?? "";
  const { call } = await connect(program, url);
  // An unknown token is enough to ask for health: the answer is 503 for the engine's sake, not a
  // refusal of the caller.
  expect((await call("GET", "/health", { as: "nobody" })).status).toBe(503);
  await writeFile(join(program.home, "engine/go"), "");
  await until(
    "the server is healthy",
    async () => (await call("GET", "/health", { as: "nobody" })).status === 200,
  );
  const port = expect.stringMatching(/^\d+$/);
  // The first two arguments are the executable and the script. The port is matched by pattern, as
  // it differs from run to run.
  expect(engine.argv.slice(2)).toEqual(["serve", "--hostname", "127.0.0.1", "--port", port, "--cors", "*"]);
  for (const token of ["host-token", "client-token"]) expect(Object.values(engine.env)).not.toContain(token);
  const as = engine.env.TIDEWELL_SERVER_TOKEN;
  // The engine gets a token of its own instead, and the server accepts it here.
  expect((await call("GET", "/experimental/extensions/actions", { as })).status).toBe(200);
});

test.runIf(process.platform === "linux")("answers and logs on when what it prints to is full", async () => {
  // On Linux, writes to /dev/full fail as on a full disk, so both output streams of the program
  // are broken from the start.
  const full = openSync("/dev/full", "w");
  const home = await temporaryFolder();
  const logFile = join(home, "server.log");
  const env = { TIDEWELL_SERVER_LOG_FILE: logFile };
  const program = await spawnProgram({ home, stdout: full, stderr: full, env });
  // The child has its own copy of the descriptor, so this one can go.
  closeSync(full);
  // Until the log file exists, reading it gives an empty text, and polling goes on.
  const log = () => readFile(logFile, "utf8").catch(() => "");
  // With no usable output the address can only come from the log. The match stops at a quote or a
  // space, since the message may stand inside a quoted field.
  const [, url = ""] = await until(async () => /TideWell server listening on ([^"\s]+)/.exec(await log()));
  const { call } = await connect(program, url);
  await writeFile(join(home, "tokens.json"), "{ damaged");
  // With a damaged token file the list is still served, but adding a token is refused with 409.
  expect((await call("GET", "/tokens", { as: "host" })).status).toBe(200);
  expect((await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).status).toBe(409);
  await until(async () => (await log()).includes("tokens.json is not valid JSON"));
  for (let message = 1; message <= 3; message++) {
    // fetch refuses to send TRACE, hence the plain request. Repeating it shows that one failed
    // request doesn't keep the next from being answered.
    const [refused] = await once(request(url, { method: "TRACE" }).end(), "response");
    expect(refused.statusCode).toBe(500);
  }
  for (const path of ["/status", "/capabilities"]) {
    expect((await call("GET", path)).status).toBe(200);
    // The log is polled, as a line may be written after its response was sent.
    await until(async () => (await log()).includes(`GET ${path} 200`));
  }
});

test("ends the engine of a server that was killed, and no other process", async () => {
  const killed = await startProgram();
  const { pid: orphan } = await firstEngine(killed);
  killed.kill("SIGKILL");
  await killed.exit;
  // SIGKILL leaves the server no chance to clean up, so its engine lives on. Without this check,
  // the next step could pass with no orphan at all.
  expect(isAlive(orphan)).toBe(true);

  // The same home is needed, because the record of started engines lies there.
  const next = await startProgram({ home: killed.home });
  await until("the orphaned engine has ended", () => !isAlive(orphan));
  next.kill("SIGKILL");
  await next.exit;

  // The engine ends by itself, and another program gets its process id.
  const stranger = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "ignore" });
  onTestFinished(() => void stranger.kill("SIGKILL"));
  await once(stranger, "spawn");
  // The last record belongs to the second server's engine; the first one is the orphan that has
  // ended.
  const left = (await next.engines()).at(-1);
  process.kill(left?.pid ?? 0, "SIGKILL");
  const registry = join(killed.home, "engine-instances.json");
  const records = JSON.parse(await readFile(registry, "utf8"));
  expect(records.entries).toMatchObject([{ pid: left?.pid }]);
  // Putting the stranger's pid into the record imitates a reused process id. The next start has to
  // notice that this process isn't the recorded engine.
  records.entries[0].pid = stranger.pid;
  await writeFile(registry, JSON.stringify(records));
  await startProgram({ home: killed.home });
  // Both values are null while a child runs; the first is set by a normal exit, the second by a
  // signal.
  expect(stranger.exitCode ?? stranger.signalCode).toBeNull();
});

test.each([
  ["serves", []],
  ["starts slowly", [{ delayMs: 600_000 }]],
  ["never says that it is ready", [{ print: [] }]],
  ["does not heed a signal", [{ delayMs: 600_000, ignoreSigterm: true }]],
])("ends cleanly on SIGTERM while the engine %s", async (_case, engineStarts) => {
  // startProgram would wait for a server that is ready, which isn't reached in three of the four
  // cases.
  const program = await spawnProgram({ engineStarts });
  const { pid } = await firstEngine(program);
  // Only an engine that serves gets the program this far. In the other cases the signal arrives
  // during the start.
  if (engineStarts.length === 0) await until(() => program.output.stdout.includes("Workspaces: "));
  program.kill("SIGTERM");
  expect(await program.exit).toBe(0);
  // Holds also for the engine that ignores SIGTERM, so the program can't rely on asking it to end.
  expect(isAlive(pid)).toBe(false);
  expect(program.output.stderr).toBe("");
});

test("ends on one signal also while it waits for a file that nobody gives", async () => {
  const home = await temporaryFolder();
  const pipe = join(home, "pipe");
  // Opening a named pipe for reading blocks until somebody opens it for writing, which nobody does
  // here. The pending open occupies a worker thread that an ordinary exit would wait for.
  execFileSync("mkfifo", [pipe]);
  // Child processes can inherit NODE_OPTIONS, so the script's name limits the blocked read to the
  // server.
  const isServer = 'process.argv[1].endsWith("tidewell-server")';
  const read = `import { open } from "node:fs"; if (${isServer}) open(${JSON.stringify(pipe)}, () => {});`;
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(read)}`;
  const program = await startProgram({ home, env: { NODE_OPTIONS } });
  program.kill("SIGTERM");
  // Here exit gives the signal's name and not a code: the program was ended by the signal itself,
  // while an orderly end gives 0.
  expect(await program.exit).toBe("SIGTERM");
  expect(program.output.stderr).toBe("");
});

test("a second Ctrl+C ends it at once, and leaves no engine", async () => {
  // The engine holds back its answer to this call, so the orderly end begun by the first signal
  // can't complete.
  const program = await startProgram({ engineStarts: [{ hold: [{ path: "/global/dispose" }] }] });
  const { pid } = await firstEngine(program);
  program.kill("SIGINT");
  // The second signal may only follow once the first is being handled; this request to the engine
  // is the proof.
  await until(async () => (await program.engineCalls()).some(({ path }) => path === "/global/dispose"));
  program.kill("SIGINT");
  expect(await program.exit).toBe("SIGINT");
  // Polled, unlike after an orderly end, since the program doesn't wait for its engine this time.
  await until("the engine has ended", () => !isAlive(pid));
});

test("Ctrl+C ends `npm start` also before the server listens for it", async () => {
  const home = await temporaryFolder();
  // Fires when the first listener is added to the process, and setImmediate puts the signal off
  // until the code running then is done. It arrives early in the start, long before a server could
  // listen.
  const interrupt =
    "process.once('newListener', () => setImmediate(() => process.kill(process.pid, 'SIGINT')))";
  // Passed as one argument and not through NODE_OPTIONS, so the spaces need no encoding.
  const args = [`--import=data:text/javascript,${interrupt}`, "scripts/start.mjs", "--workspace", home];
  const child = spawn(process.execPath, args, {
    env: { PATH: process.env.PATH, HOME: home, TIDEWELL_PORT: "0", npm_lifecycle_event: "start" },
    stdio: "ignore",
  });
  onTestFinished(() => void child.kill());
  // 130 is 128 plus 2, the number of SIGINT. The null says that the process exited with this code
  // and wasn't killed by the signal.
  expect(await once(child, "exit")).toEqual([130, null]);
});

test.each([
  ["of this Node", dirname(dirname(process.execPath)), undefined],
  ["of Debian's npm", "/usr/local", undefined],
  ["that the person has set", "/home/ada/.local", "/home/ada/.local"],
])(
  "the place %s for npm's programs reaches what is started only if nothing else tells it",
  (_, prefix, left) => {
    // Run in a process of its own, because leaveNpm works on the environment of the process that
    // calls it.
    const script = `import { leaveNpm } from ${JSON.stringify(pathToFileURL(resolve("scripts/leave-npm.mjs")))};
    leaveNpm();
    console.log(JSON.stringify({ left: process.env.npm_config_prefix }));`;
    const env = {
      npm_lifecycle_event: "start",
      npm_node_execpath: process.execPath,
      npm_config_prefix: prefix,
    };
    const { stdout } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { env });
    // JSON.stringify drops an undefined value, so a removed prefix is printed as {}, and toEqual
    // takes that as equal to { left: undefined }.
    expect(JSON.parse(String(stdout))).toEqual({ left });
  },
);

test("`npm start` ends with npm, but outlives its terminal if it doesn't read from there, as with nohup", async () => {
  const home = await temporaryFolder();
  const start = async () => {
    // The shell stands for npm, and waits for the program as npm does.
    const line = `"${process.execPath}" scripts/start.mjs --workspace "${home}" & echo "pid $!"; wait`;
    // detached makes the shell the leader of a new process group, so that a signal can reach it
    // and the program together. Standard input is ignored, which is the case where the program may
    // outlive its terminal.
    const npm = spawn("sh", ["-c", line], {
      detached: true,
      env: {
        ...{ PATH: process.env.PATH, HOME: home, TIDEWELL_PORT: "0", npm_lifecycle_event: "start" },
        ...{ DEV_ENGINE_DIR: home, TIDEWELL_OPENCODE_BIN: resolve("tools/dev-engine/opencode") },
      },
      stdio: ["ignore", "pipe", "inherit"],
    });
    let output = "";
    npm.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
    await until("it serves", () => output.includes("Workspaces: 1"));
    // The pid printed by the shell is that of the background job, not of the shell.
    const server = Number(/^pid (\d+)$/m.exec(output)?.[1]);
    onTestFinished(() => void (isAlive(server) && process.kill(server, "SIGKILL")));
    return { npm, server };
  };
  const kept = await start();
  // A negative pid addresses the whole group, as a closing terminal does. The shell ends from it,
  // and the program has to stay.
  process.kill(-(kept.npm.pid ?? 0), "SIGHUP");
  await once(kept.npm, "exit");
  const other = await start();
  // Only the shell gets this signal, so the program has to notice by itself that its parent is
  // gone.
  other.npm.kill("SIGTERM");
  await until("the other one has ended with npm", () => !isAlive(other.server));
  // Checked after the other one has ended, which gave this one time to end by mistake as well.
  expect(isAlive(kept.server)).toBe(true);
  process.kill(kept.server, "SIGTERM");
  await until("it has ended in order", () => !isAlive(kept.server));
});

// Changing owners and mounting need root. getuid is missing on Windows, hence the optional call.
test.runIf(process.getuid?.() === 0)(
  "what a killed start with `sudo` has made belongs to the folder's owner, but not what links and drives there hold",
  async () => {
    const [folder, elsewhere] = [await temporaryFolder(), await temporaryFolder()];
    await chown(folder, 12345, 12345);
    const drive = join(folder, "drive");
    await mkdir(drive);
    // Not every container may do this.
    const isMounted = spawnSync("mount", ["-t", "tmpfs", "none", drive]).status === 0;
    onTestFinished(() => void (isMounted && spawnSync("umount", [drive])));
    await writeFile(join(drive, "file"), "");
    // Ownership is arranged before anything is made, and the script then kills itself. Whatever
    // hands over the folder has to outlive the process that asked for it.
    const script = `
      import { mkdirSync, symlinkSync } from "node:fs";
      import { leaveToOwner } from ${JSON.stringify(pathToFileURL(resolve("scripts/setup.mjs")))};
      leaveToOwner(${JSON.stringify(folder)});
      mkdirSync(${JSON.stringify(join(folder, "workspace"))});
      symlinkSync(${JSON.stringify(elsewhere)}, ${JSON.stringify(join(folder, "workspace/link"))});
      process.kill(process.pid, "SIGKILL");`;
    const env = { ...process.env, SUDO_UID: "12345" };
    spawnSync(process.execPath, ["--input-type=module", "-e", script], { env });
    // Polled, because the handover happens after the script's end. lstat looks at the link itself
    // and doesn't follow it.
    for (const name of ["workspace", "workspace/link"])
      await until(async () => (await lstat(join(folder, name))).uid === 12345);
    // The link's target keeps root as its owner; following the link would have changed a folder
    // outside.
    expect((await lstat(elsewhere)).uid).toBe(0);
    // Without the mount, "drive" is an ordinary part of the folder, and this check would mean
    // nothing.
    if (isMounted) expect((await lstat(join(drive, "file"))).uid).toBe(0);
  },
);

test("a start whose engine fails leaves nothing and says why", async () => {
  const failure = { print: [["err", "no room for packages\n"]], exit: 3 };
  const program = await spawnProgram({ engineStarts: [failure] });
  // The engine's own code 3 isn't passed on; the program exits with 1 and repeats the engine's
  // message.
  expect(await program.exit).toBe(1);
  expect(program.output.stderr).toContain("no room for packages");
  expect(program.output.stdout).not.toContain("listening");
  // Looks at all engines that were started, in case there was more than one attempt.
  expect((await program.engines()).filter(({ pid }) => isAlive(pid))).toEqual([]);

  // PATH is cut down to Node's folder, so an engine installed elsewhere on the machine isn't
  // found.
  const missing = await spawnProgram({ env: { TIDEWELL_OPENCODE_BIN: "", PATH: dirname(process.execPath) } });
  expect(await missing.exit).toBe(1);
  expect(missing.output.stderr).toMatch(/^The engine is missing\. Install .+ opencode-linux-\S+@\d/m);
});

test("a missing web root is told once, and its pages are not found", async () => {
  const webRoot = join(await temporaryFolder(), "missing");
  const { call, output } = await startProgram({ env: { TIDEWELL_WEB_ROOT: webRoot } });
  // Two requests, so that a message told once per request would show up twice below.
  for (const path of ["/", "/settings"]) expect((await call("GET", path)).status).toBe(404);
  // Splitting at the message gives one piece more than there are messages: two pieces mean it was
  // told exactly once, in either stream.
  const told = () => (output.stdout + output.stderr).split(`TIDEWELL_WEB_ROOT names ${webRoot}`);
  await until(() => told().length > 1);
  expect(told()).toHaveLength(2);
});
