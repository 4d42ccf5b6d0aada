/*
 * Runs the Computer Use host and the ComputerUse class against a small Node script that plays the
 * helper. The script appends what it receives to a file named heard in a temporary folder, and the
 * tests read that file to learn what reached a helper and which processes ran. The first group
 * speaks to the host over its socket, as the agent would; the second goes through ComputerUse and
 * the command behind the window's controls. Both share the folder and the script, so the first
 * group removes the heard file after each test.
 */
import { once } from "node:events";
import { chmod, mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { computerUseCommands } from "./commands.ts";
import { ComputerUse } from "./computer-use.ts";
import { type ComputerUseHost, createComputerUseHost } from "./computer-use-host.ts";

/**
 * A helper that writes down what it receives. A call with `ui` shows its value to the person; a call with `say` writes
 * its text.
 */
const HELPER = `
const { appendFileSync } = require("node:fs");
const note = (line) => appendFileSync(__dirname + "/heard", line + "\\n");
const [, , mode] = process.argv;
if (mode === "--check") console.log(process.env.TEST_ANSWER);
else if (mode === "--list-apps") console.log('{"ok":true,"apps":["Notes",""," Mail",5]}');
else {
  note(mode + " " + process.pid);
  process.on("SIGUSR1", () => note("SIGUSR1"));
  if (mode === "mcp-hosted") process.on("SIGTERM", () => note("SIGTERM"));
  setInterval(() => {}, 1000);
  require("node:readline").createInterface(process.stdin).on("line", (line) => {
    note(line);
    const { params = {} } = JSON.parse(line);
    if (params.ui) console.log(JSON.stringify({ jsonrpc: "2.0", method: "tidewell/ui", params: params.ui }));
    console.log(params.say ?? line);
  });
}`;

let folder: string;
let executable: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-computer-"));
  executable = join(folder, "ComputerUse");
  // HELPER begins with a line break, which ends the interpreter line. The script therefore runs
  // under the same Node as the tests.
  await writeFile(executable, `#!${process.execPath}${HELPER}`, { mode: 0o755 });
  // Node's tmpdir() reads this variable on POSIX systems, so code that asks for it from here on
  // gets the test folder, which afterAll removes.
  vi.stubEnv("TMPDIR", folder);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

/**
 * Before a helper has written anything there is no file; that counts as one empty line, which the
 * filters below ignore.
 */
const heard = async () => (await readFile(join(folder, "heard"), "utf8").catch(() => "")).split("\n");
/**
 * A line such as "mcp-hosted 4711" gives 4711. Helpers that have ended stay in the list until the
 * file is removed.
 */
const helperPids = async () =>
  (await heard()).flatMap((line) => (line.startsWith("mcp-hosted") ? [Number(line.split(" ")[1])] : []));

describe("the host", () => {
  let host: ComputerUseHost;
  const sockets: Socket[] = [];

  afterEach(async () => {
    // splice(0) empties the shared list while its sockets are destroyed, so the next test counts
    // only its own.
    for (const socket of sockets.splice(0)) socket.destroy();
    await host?.close();
    // Every helper ends with its connection, though none was asked to end.
    await expect.poll(async () => (await helperPids()).some(processAlive)).toBe(false);
    // This has to come after the wait above: a helper still alive could note a SIGTERM and so
    // create the file again for the next test.
    await rm(join(folder, "heard"), { force: true });
  });

  async function open() {
    const socket = connect(host.socketPath);
    sockets.push(socket);
    const lines = createInterface(socket)[Symbol.asyncIterator]();
    await once(socket, "connect");
    // The wait for "close" is set up at once, so a connection that the host ends before the test
    // looks is not missed.
    return {
      socket,
      closed: once(socket, "close"),
      send: (message: unknown) => socket.write(`${JSON.stringify(message)}\n`),
      next: async () => JSON.parse((await lines.next()).value),
    };
  }
  // The method is one that the host lets through; params tell the helper script what to do with
  // the call.
  const call = (id: number, params = {}) => ({ jsonrpc: "2.0", id, method: "tools/call", params });

  it("hands the agent the helper's tools, and the person's decisions to the helper alone", async () => {
    host = await createComputerUseHost({ profile: "a", executable });
    expect((await stat(host.socketPath)).mode & 0o777).toBe(0o600);
    const { send, next } = await open();
    // Neither of these two messages may reach the helper: the first uses the person's method, the
    // second has no method at all. The refusal repeats an id if there is one, else it carries
    // null.
    send({ jsonrpc: "2.0", method: "tidewell/ui", params: { id: "q1", action: "approve" } });
    send({ jsonrpc: "2.0", id: 7, result: {} });
    const error = { code: -32601, message: "Method not available to the agent." };
    expect([await next(), await next()]).toEqual([
      { jsonrpc: "2.0", id: null, error },
      { jsonrpc: "2.0", id: 7, error },
    ]);
    send(call(1, { ui: { id: "q1", phase: "ask", text: "Click?" } }));
    // This update has no text, yet the state below still says "Click?", because updates to one
    // request are merged.
    send(call(2, { ui: { id: "q1", phase: "wait" } }));
    // The agent gets two answers, and not the helper's question between them.
    expect([(await next()).id, (await next()).id]).toEqual([1, 2]);
    const [state] = host.state();
    const connectionId = state?.connectionId ?? "";
    const [helperPid] = await helperPids();
    expect(state).toEqual({ id: "q1", phase: "wait", text: "Click?", connectionId, helperPid });

    const approve = { connectionId, id: "q1", action: "approve", windowId: 3 };
    expect(() => host.action({ ...approve, action: "run" })).toThrow("Invalid Computer Use control.");
    expect(() => host.action({ ...approve, id: "q0" })).toThrow("This Computer Use request has ended.");
    host.action(approve);
    const params = { id: "q1", action: "approve", windowId: 3 };
    // The text is compared as a whole, so the keys must stand in the order in which the connection
    // writes them: id, action, windowId.
    const decision = JSON.stringify({ jsonrpc: "2.0", method: "tidewell/ui", params });
    await expect.poll(heard).toContain(decision);
    // Exactly one such line shows that the agent's own attempt at the start never arrived.
    expect((await heard()).filter((line) => line.includes("tidewell/ui"))).toEqual([decision]);
    send(call(3, { ui: { phase: "closed" } }));
    await expect.poll(() => host.state()).toEqual([]);
  });

  it("ends what is no message, and serves no more than it can", async () => {
    host = await createComputerUseHost({ profile: "a", executable });
    // The first text is a whole line that doesn't parse. The second has no line end and is one
    // character over the limit of 1,048,576.
    for (const text of ["no JSON\n", "x".repeat(1_048_577)]) {
      const { socket, closed } = await open();
      socket.write(text);
      await closed;
    }
    const misled = await open();
    // Here the helper is the one that writes a line that is no JSON, and the agent's connection
    // ends just the same.
    misled.send(call(1, { say: "no JSON" }));
    await misled.closed;
    // Sixteen connections fit at once, though three have come and gone before: ended ones give
    // their places back. The seventeenth is closed by the host.
    await Promise.all(Array.from({ length: 16 }, open));
    await (await open()).closed;
    expect(sockets.filter((socket) => !socket.destroyed)).toHaveLength(16);
  });

  it("refuses a folder that others can enter or have put there", async () => {
    host = await createComputerUseHost({ profile: "b", executable });
    // The folder is noted while the host is open. The same profile leads to the same folder again,
    // which is what lets the test tamper with it.
    const own = dirname(host.socketPath);
    await host.close();
    await chmod(own, 0o755);
    const again = () => createComputerUseHost({ profile: "b", executable });
    await expect(again()).rejects.toThrow("Computer Use control directory is not private.");
    await rm(own, { recursive: true });
    // The target has the private mode, so the refusal below is due to the link and not to the
    // permissions.
    await mkdir(join(folder, "elsewhere"), { mode: 0o700 });
    await symlink(join(folder, "elsewhere"), own);
    await expect(again()).rejects.toThrow("Computer Use control directory is not private.");
  });
});

describe("the app's use of it", () => {
  // An empty env is passed on as it is, so variables of the machine that runs the tests can't
  // point to another helper.
  const create = (platform: NodeJS.Platform, env = {}) =>
    new ComputerUse({
      installation: { rootPath: folder, isPackaged: true },
      userData: folder,
      platform,
      env,
    });

  it("believes a helper of its own kind", async () => {
    // The spaces around the path must not keep the helper from being found.
    const mac = create("darwin", { TIDEWELL_COMPUTER_USE_BINARY: ` ${executable} ` });
    // The helper process inherits this process's environment, and its --check mode prints
    // TEST_ANSWER as it stands.
    const check = (answer: object | string) => {
      vi.stubEnv("TEST_ANSWER", typeof answer === "string" ? answer : JSON.stringify(answer));
      return mac.checkComputerUsePermissions();
    };
    // "yes" is not true, so screenRecording must come out as false. This answer also lacks the
    // protocol version, which denies everything but supported.
    const all = { ok: true, accessibility: true, screenRecording: "yes", supported: true };
    const current = { ...all, protocolVersion: "tidewell.computer-use/1" };
    const denied = { ok: false, accessibility: false, screenRecording: false };
    expect(await check(current)).toEqual({ ...current, screenRecording: false });
    expect(await check(all)).toMatchObject({
      ...denied,
      supported: true,
      error: expect.stringMatching("previous"),
    });
    expect(await check("?")).toEqual({ ...denied, error: "Permission check returned invalid output." });
    expect(await mac.listRunningApps()).toEqual({ ok: true, apps: ["Notes", " Mail"] });

    const [program, mode, socketPath] = await mac.getComputerUseMcpCommand();
    expect([program, mode]).toEqual([executable, "relay"]);
    expect((await stat(socketPath ?? "")).isSocket()).toBe(true);
    await mac.close();

    await mac.openComputerUseSetupApp();
    const setups = async () => (await heard()).filter((line) => line.startsWith("setup"));
    await expect.poll(setups).toHaveLength(1);
    const signals = async () => (await heard()).filter((line) => line === "SIGUSR1");
    // Each signal is awaited before the next is sent, since two pending signals of one kind can
    // arrive as one.
    for (const count of [1, 2]) {
      await mac.openComputerUseSetupApp();
      await expect.poll(signals).toHaveLength(count);
    }
    expect(await setups()).toHaveLength(1);
    // Closing ComputerUse leaves the setup process running, so the test ends it by the pid it
    // wrote down.
    process.kill(Number((await setups())[0]?.split(" ")[1]));
  });

  it("hears no decision but that of the main window", async () => {
    const { computerUseAction } = computerUseCommands(create("darwin"), () => undefined);
    // Reflect.apply passes two empty objects past the type check, and the async wrapper turns a
    // direct throw into a rejection.
    const decide = async () => Reflect.apply(computerUseAction, undefined, [{}, {}]);
    await expect(decide()).rejects.toThrow("Computer Use controls require the main TideWell window.");
  });

  it("starts nothing elsewhere, or without a helper", async () => {
    // The variable names a helper that exists, so what is refused here is refused for the platform
    // alone.
    const linux = create("linux", { TIDEWELL_COMPUTER_USE_BINARY: executable });
    expect(linux.getComputerUseState()).toEqual([]);
    expect(await linux.checkComputerUsePermissions()).toMatchObject({ ok: false, supported: false });
    expect(await linux.listRunningApps()).toEqual({ ok: false, apps: [] });
    await expect(linux.getComputerUseMcpCommand()).rejects.toThrow("requires macOS 14");
    await expect(linux.openComputerUseSetupApp()).rejects.toThrow("requires macOS 14");
    const bare = create("darwin");
    await expect(bare.getComputerUseMcpCommand()).rejects.toThrow("missing from this TideWell build");
    await expect(bare.computerUseAction({})).rejects.toThrow("Computer Use helper unavailable.");
  });
});
