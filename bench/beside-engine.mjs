// Measures what the app costs beside the engine alone: both do the same work at the same time, and a table compares the
// processor seconds of all their processes. Run by hand on Linux, after "npm run build", for all rows or some:
//   BENCH_ENGINE=real node bench/beside-engine.mjs [words|pictures|folders|messages|tools|rest …]
// A busy machine makes both sides dearer: differences below a third mean little.
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { Agent, fetch } from "undici";
import { startDesktop, until } from "./desktop.mjs";
import { ENGINE_ENV, IS_REAL, isEngine } from "./engine.mjs";
import { ProcessorTime } from "./processor-time.mjs";

const LONG_MS = 60_000;
/** Time for what still goes on behind an answer. It counts as part of the work. */
const AFTERWARDS_MS = 1500;
const PICTURES = 10;
const PLAIN_MESSAGES = 3;
const MANY_MESSAGES = 60;
const TOOL_CALLS = 20;
/** What lies in the folders that are opened. */
const FOLDERS = {
  usual: makeUsual,
  "skill-with-venv": makeSkill,
  "large-repository": makeRepository,
  packages: makePackages,
};

if (!IS_REAL) throw new Error("Only the real engine's cost says anything: set BENCH_ENGINE=real");
const isWanted = (name) => process.argv.length === 2 || process.argv.includes(name);
const home = await mkdtemp(join(tmpdir(), "tidewell-bench-"));
const sides = [];
try {
  sides.push(await startApp(), await startEngineAlone());
  await together(async (side) => {
    await side.open("usual");
    await side.send("Good morning");
  });
  printRow("processor seconds", [
    "app",
    "its window",
    "its engine",
    "engine alone",
    "ratio",
    "without window",
  ]);
  await compareAll();
} finally {
  for (const side of sides) await side.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 20 });
}
process.exit();

async function compareAll() {
  if (isWanted("rest")) await compare("60 s at rest", () => sleep(LONG_MS));
  if (isWanted("words")) await compare("60 s of streamed words", ({ send }) => send(`/talk ${LONG_MS}`));
  if (isWanted("tools")) {
    const calls = Array.from({ length: TOOL_CALLS }, (_, index) => `/run echo ${index}`);
    await compare(`${TOOL_CALLS} tool calls`, ({ send }) => send(["Please:", ...calls].join("\n")));
  }
  if (isWanted("messages")) {
    const rounds = MANY_MESSAGES;
    await compare(`${rounds} messages`, ({ send }, round) => send(`Question ${round}`), { rounds });
  }
  if (isWanted("folders")) {
    for (const name of Object.keys(FOLDERS).slice(1)) {
      await compare(`${name}: opening, first message`, async ({ open, send }) => {
        await open(name);
        await send("What is here?");
      });
    }
  }
  if (isWanted("pictures")) {
    const pictures = await makePictures();
    await together(({ begin }) => begin());
    const attach = (text) => compare(text, ({ send }) => send(text, pictures));
    await attach(`a message with ${PICTURES} photographs`);
    await attach(`a second message with ${PICTURES} photographs`);
    const rounds = PLAIN_MESSAGES;
    await compare(`${rounds} plain messages after those`, ({ send }, round) => send(`Plain ${round}`), {
      rounds,
    });
  }
}

function together(act) {
  return Promise.all(sides.map(act));
}

/**
 * Prints one row of the table. Both sides begin each round together, so that both have the same pauses: the engine goes
 * on working in these, and a person makes some, too.
 */
async function compare(name, work, { rounds = 1 } = {}) {
  const before = await together(({ time }) => time.read(partOf));
  for (let round = 1; round <= rounds; round++) await together((side) => work(side, round));
  await sleep(AFTERWARDS_MS);
  const after = await together(({ time }) => time.read(partOf));
  const [app, alone] = after.map((seconds, side) => {
    const spent = (part) => (seconds[part] ?? 0) - (before[side][part] ?? 0);
    const [window, engine] = [spent("window"), spent("engine")];
    return { window, engine, sum: window + engine + spent("app") };
  });
  const row = [
    app.sum,
    app.window,
    app.engine,
    alone.sum,
    app.sum / alone.sum,
    (app.sum - app.window) / alone.sum,
  ];
  printRow(
    name,
    row.map((value) => value.toFixed(1)),
  );
}

function printRow(name, cells) {
  console.log(name.padEnd(40) + cells.map((cell) => cell.padStart(15)).join(""));
}

function partOf(command) {
  if (isEngine(command)) return "engine";
  return command.includes("chromium") ? "window" : "app";
}

/** The desktop app, used as a person uses it. */
async function startApp() {
  const folders = await makeFolders("app");
  const list = Object.entries(folders).map(([id, path]) => ({ id, path, name: id, workspaceType: "local" }));
  const desktop = await startDesktop({
    async prepare(_home, userData) {
      const [{ id }] = list;
      const state = { selectedId: id, activeId: id, watchedId: id, workspaces: list };
      await writeFile(join(userData, "tidewell-workspaces.json"), JSON.stringify(state));
      const trusted = Object.values(folders).map((path) => [path, { isTrusted: true }]);
      await writeFile(join(userData, "trusted-folders.json"), JSON.stringify(Object.fromEntries(trusted)));
    },
  });
  const { evaluate, isReady, press, type, send: command } = desktop;
  await isReady();
  return {
    time: new ProcessorTime(desktop.pid),
    stop: desktop.stop,
    begin: () => desktop.act("conversation.new"),
    async open(name) {
      await evaluate(`[...document.querySelectorAll("#workspaces .menu-row button")]
        .find((button) => button.querySelector(".title")?.textContent === "${name}").click()`);
      await until("the folder", () => evaluate(`__tidewellControl.snapshot().workspace?.name === "${name}"`));
      await isReady();
    },
    async send(text, files = []) {
      if (files.length > 0) {
        const { root } = await command("DOM.getDocument");
        const selector = ".composer input[type=file]";
        const { nodeId } = await command("DOM.querySelector", { nodeId: root.nodeId, selector });
        await command("DOM.setFileInputFiles", { nodeId, files });
      }
      await evaluate('document.querySelector(".composer textarea").focus()');
      await type(text);
      await press("Enter");
      await evaluate(`(${untilAnswered})(${JSON.stringify(text)})`);
    },
    /** Draws a picture in the window. Returns its bytes. */
    async draw(seed) {
      return Buffer.from(await evaluate(`(${drawPhotograph})(${seed})`), "base64");
    },
  };
}

/** The engine with one client, which follows its events. */
async function startEngineAlone() {
  const folders = await makeFolders("alone");
  const { TIDEWELL_OPENCODE_BIN: program, ...env } = ENGINE_ENV;
  const engineHome = join(home, "engine");
  await mkdir(engineHome);
  const child = spawn(program, ["serve", "--port", "0"], {
    cwd: folders.usual,
    env: { ...env, HOME: engineHome, TMPDIR: engineHome, SHELL: "/bin/sh" },
    stdio: ["ignore", "pipe", "inherit"],
  });
  const ended = once(child, "exit");
  const lines = createInterface(child.stdout);
  const url = await new Promise((resolve) => {
    lines.on("line", (line) => {
      const [address] = /http:\S+/.exec(line) ?? [];
      if (address) resolve(address);
    });
  });
  // A long answer is a long silence.
  const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 });
  let folder = "";
  let session = "";
  let leaving = new AbortController();
  const ask = async (method, path, body) => {
    const response = await fetch(`${url}${path}?directory=${encodeURIComponent(folder)}`, {
      ...{ method, dispatcher, signal: leaving.signal, body: body && JSON.stringify(body) },
      headers: { "content-type": "application/json" },
    });
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${await response.text()}`);
    return response;
  };
  const begin = async () => {
    session = Object(await (await ask("POST", "/session", { title: "Measured" })).json()).id;
  };
  const follow = async () => {
    for await (const _ of Object((await ask("GET", "/event")).body));
  };
  return {
    time: new ProcessorTime(child.pid),
    begin,
    async open(name) {
      leaving.abort();
      leaving = new AbortController();
      folder = folders[name];
      follow().catch(() => {});
      await begin();
    },
    async send(text, files = []) {
      const pictures = files.map((path) => ({
        type: "file",
        mime: "image/jpeg",
        url: pathToFileURL(path).href,
      }));
      await (
        await ask("POST", `/session/${session}/message`, { parts: [{ type: "text", text }, ...pictures] })
      ).text();
    },
    async stop() {
      leaving.abort();
      child.kill();
      await ended;
    },
  };
}

/** Each side has its own, as the engine writes into them. */
async function makeFolders(side) {
  const folders = Object.keys(FOLDERS).map((name) => [name, join(home, side, name)]);
  for (const [name, path] of folders) {
    await mkdir(path, { recursive: true });
    if (name === "usual" || isWanted("folders")) await FOLDERS[name](path);
  }
  return Object.fromEntries(folders);
}

async function makeUsual(folder) {
  await put(join(folder, "notes.md"), "# Notes\n");
}

async function makeSkill(folder) {
  const skill = join(folder, ".opencode/skills/tables");
  await put(join(skill, "SKILL.md"), "---\nname: tables\ndescription: Reads tables\n---\nRun read.py.\n");
  await putMany(join(skill, ".venv/lib"), 500, 10, "py");
}

async function makeRepository(folder) {
  await putMany(folder, 500, 100, "txt");
  commit(folder);
}

async function makePackages(folder) {
  await put(join(folder, ".gitignore"), "node_modules\n");
  for (let index = 0; index < 20; index++) {
    const path = join(folder, `packages/part-${index}`);
    await put(join(path, "package.json"), JSON.stringify({ name: `part-${index}`, version: "1.0.0" }));
    await putMany(join(path, "node_modules"), 50, 10, "js");
  }
  commit(folder);
}

function commit(folder) {
  const git = (...args) => execFileSync("git", ["-C", folder, ...args], { stdio: "ignore" });
  git("init");
  git("add", ".");
  git("-c", "user.name=Bench", "-c", "user.email=bench@localhost", "commit", "-m", "All");
}

async function putMany(place, folders, filesEach, type) {
  for (let index = 0; index < folders; index++) {
    const folder = join(place, `folder-${index}`);
    await mkdir(folder, { recursive: true });
    const names = Array.from({ length: filesEach }, (_, file) => join(folder, `file-${file}.${type}`));
    await Promise.all(names.map((name) => writeFile(name, `${basename(name)}\n`)));
  }
}

async function put(path, text) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

/** Makes photographs of 12 megapixels, as telephones take them. */
async function makePictures() {
  const paths = Array.from({ length: PICTURES }, (_, index) => join(home, `photograph-${index}.jpg`));
  for (const [index, path] of paths.entries()) await writeFile(path, await sides[0].draw(index));
  return paths;
}

/** Runs in the window, as each question from outside would cost it something. */
async function untilAnswered(text) {
  const { __tidewellControl: control } = Object(globalThis);
  const isAsked = ({ role, parts }) => role === "user" && parts.some((part) => part.text === text);
  const isAnswered = () => {
    const { result: messages } = control.query({ id: "messages" });
    const { role, isUnfinished } = Object(messages.at(-1));
    const isDone = role === "assistant" && !isUnfinished && !control.snapshot().isWorking;
    return isDone && messages.some(isAsked);
  };
  while (!isAnswered()) await new Promise((resolve) => setTimeout(resolve, 200));
}

/** Runs in the window, which alone has these classes. */
async function drawPhotograph(seed) {
  const { OffscreenCanvas, ImageData, FileReader } = Object(globalThis);
  const canvas = new OffscreenCanvas(4000, 3000);
  const context = canvas.getContext("2d");
  const { data, width, height } = context.createImageData(canvas.width, canvas.height);
  for (let at = 0; at < data.length; at += 4) {
    const [x, y] = [(at / 4) % width, Math.floor(at / 4 / width)];
    const light = 128 + 80 * Math.sin(x / 300 + seed) * Math.cos(y / 200) + 24 * Math.random();
    data.set([light, light * 0.9, 255 - light, 255], at);
  }
  context.putImageData(new ImageData(data, width, height), 0, 0);
  const blob = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.9 });
  const reader = new FileReader();
  reader.readAsDataURL(blob);
  await new Promise((resolve) => reader.addEventListener("load", resolve));
  return reader.result.split(",")[1];
}
