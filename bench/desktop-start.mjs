// Measures how long the desktop app takes until a person can read and use it. Run by hand, after a build:
//   [BENCH_ENGINE=real] node bench/desktop-start.mjs [runs]
// The first run starts on a new profile, each further one on that of the run before. The window is drawn on a screen of
// our own, whose picture shows when there is something to read. Needs Xvfb.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, open, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { connect } from "./desktop.mjs";
import { ENGINE_ENV } from "./engine.mjs";

const root = resolve(import.meta.dirname, "..");
const RUNS = Number(process.argv[2] ?? 5);
const START_LIMIT_MS = 60_000;
/**
 * Least number of colours in a window with text: letters have soft edges. A window without text has only a few colours.
 */
const COLOURS_OF_TEXT = 20;
/** Runs in the app before anything else, and reports each finished step. */
const WITNESS = `
  import { PerformanceObserver, performance } from "node:perf_hooks";
  const observer = new PerformanceObserver((list) => {
    for (const { name, startTime } of list.getEntries())
      process.stderr.write("mark " + JSON.stringify([name, performance.timeOrigin + startTime]) + "\\n");
  });
  observer.observe({ type: "mark" });
`;

const home = await mkdtemp(join(tmpdir(), "desktop-start-"));
const screen = await openScreen();
try {
  const runs = [];
  for (let run = 0; run < RUNS; run++) runs.push(await measure());
  const [first, ...later] = runs;
  print("first start", [first]);
  if (later.length > 0) print(`${later.length} later starts, the middle one of each step`, later);
} finally {
  await screen.close();
  await rm(home, { recursive: true, force: true, maxRetries: 20 });
}

/** Returns the milliseconds from the program's start to each step. */
async function measure() {
  const userData = join(home, "profile");
  await mkdir(userData, { recursive: true });
  const start = Date.now();
  const witness = `data:text/javascript,${encodeURIComponent(WITNESS)}`;
  const app = spawn(process.execPath, ["--import", witness, join(root, "dist/tidewell-desktop.js")], {
    cwd: home,
    env: {
      DISPLAY: screen.display,
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: home,
      TIDEWELL_DESKTOP_USERDATA: userData,
      TIDEWELL_DESKTOP_EXTRA_LAUNCH_ARGS: "disable-gpu disable-dev-shm-usage remote-debugging-port=0",
      ...ENGINE_ENV,
      TIDEWELL_ENGINE_V2_PREVIEW: "off",
    },
    stdio: ["ignore", "ignore", "pipe"],
  });
  const ended = once(app, "exit");
  let output = "";
  app.stderr.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  try {
    const [words, page] = await Promise.all([
      screen.showsText(),
      readPage(join(userData, "web/app/DevToolsActivePort")),
    ]);
    const marks = [...output.matchAll(/^mark (.*)$/gm)].map(([, mark]) => JSON.parse(mark));
    return new Map(
      [...marks, ["words in the window", words], ...page].map(([name, at]) => [name, at - start]),
    );
  } finally {
    app.kill();
    await ended;
  }
}

async function openScreen() {
  const server = spawn("Xvfb", ["-displayfd", "1", "-nocursor", "-nolisten", "tcp", "-fbdir", home], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const ended = once(server, "exit");
  const [number] = await once(server.stdout, "data");
  const file = await open(join(home, "Xvfb_screen0"));
  const picture = Buffer.alloc((await file.stat()).size);
  const hasText = async () => {
    await file.read(picture, 0, picture.length, 0);
    // The picture is an XWD file. Its header tells its own length, and the number of colours behind it, of 12 bytes
    // each.
    const start = picture.readUInt32BE(0) + picture.readUInt32BE(76) * 12;
    const colours = new Set();
    let last;
    // A fast loop, as it takes processor time from the app.
    for (const colour of new Uint32Array(picture.buffer, picture.byteOffset + start)) {
      if (colour !== last) colours.add(colour);
      last = colour;
    }
    return colours.size >= COLOURS_OF_TEXT;
  };
  return {
    display: `:${String(number).trim()}`,
    async showsText() {
      const end = Date.now() + START_LIMIT_MS;
      while (!(await hasText())) {
        if (Date.now() > end) throw new Error("The window stayed empty");
        await sleep(5);
      }
      return Date.now();
    },
    async close() {
      await file.close();
      server.kill();
      await ended;
    },
  };
}

/** Reads the page's own notes, once the engine is ready for a prompt. */
async function readPage(portFile) {
  const end = Date.now() + START_LIMIT_MS;
  const patiently = async (read) => {
    while (Date.now() < end) {
      const found = await read().catch(() => undefined);
      if (found) return found;
      await sleep(5);
    }
    throw new Error("The app did not come up");
  };
  const [port] = (await patiently(() => readFile(portFile, "utf8"))).split("\n");
  await rm(portFile);
  const target = await patiently(async () => {
    const targets = JSON.parse(await (await fetch(`http://127.0.0.1:${port}/json/list`)).text());
    return targets.find(({ type, url }) => type === "page" && url.endsWith("/index.html"));
  });
  const send = await connect(target.webSocketDebuggerUrl);
  const evaluate = async (expression) =>
    (await send("Runtime.evaluate", { expression, returnByValue: true })).result.value;
  return patiently(() =>
    evaluate(`(() => {
      const entries = [...performance.getEntriesByType("paint"), ...performance.getEntriesByType("mark")];
      if (!entries.some(({ name }) => name === "page: ready")) return undefined;
      return entries.map(({ name, startTime }) => [name, performance.timeOrigin + startTime]);
    })()`),
  );
}

function print(title, runs) {
  console.log(`\n${title}`);
  const names = [...new Set(runs.flatMap((run) => [...run.keys()]))];
  const middle = (name) => {
    const times = runs.flatMap((run) => run.get(name) ?? []).sort((a, b) => a - b);
    return times[Math.floor(times.length / 2)];
  };
  const steps = names.map((name) => [name, middle(name)]).sort(([, a], [, b]) => a - b);
  for (const [name, at] of steps) console.log(`${String(Math.round(at)).padStart(6)} ms  ${name}`);
}
