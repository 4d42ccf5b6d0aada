// Measures the effects of a year of use: 2,000 conversations, one of them with 5,000 messages, 60 workspaces, and a
// folder of 200,000 files. Run by hand on Linux, after "npm run build":
//   [BENCH_ENGINE=real] node bench/year.mjs [start|server|reload|rest|page …]
// The conversations are stored in the development engine's form. The real engine gets the folders, but no
// conversations.
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { startDesktop, until } from "./desktop.mjs";
import { IS_REAL, isEngine } from "./engine.mjs";
import { descendants } from "./growth.mjs";
import { startProgram } from "./program.mjs";

/**
 * The files come to 2,000 folders with 100 each, which makes 200,000.
 */
const [WORKSPACES, CONVERSATIONS, MESSAGES, FOLDERS, FILES_EACH] = [60, 2000, 5000, 2000, 100];
/** Number of the person's own workspaces, all in the list. An answer runs in the first one. */
const OPEN_WORKSPACES = 30;
/**
 * Two of the row names below say "20 s" in words, so they have to change together with this value.
 */
const STREAM_MS = 20_000;
/** Time after which a start has ended completely, in Chromium too. */
const QUIET_MS = 60_000;
const REST_MS = 60_000;
const CLICKS = 12;
const KEYS = 40;
const LONG = "ses_long";
/** @type {[name: string, isMeant: (command: string) => boolean][]} */
const PARTS = [
  ["the app with its server", (command) => !isChromium(command) && !isEngine(command)],
  ["Chromium", isChromium],
  ["the engine", isEngine],
];

/**
 * The measurements only add rows of name, value and unit. Printing waits until the end, when the
 * longest name is known and the columns can be aligned.
 */
const rows = [];
/**
 * process.argv holds node and this file's path even without arguments, so a length of 2 means that
 * everything is wanted.
 */
const isWanted = (name) => process.argv.length === 2 || process.argv.includes(name);
if (isWanted("start")) await measureStart();
if (isWanted("server")) await measureServer();
if (isWanted("reload")) await measureReload();
// Both parts share one start of the app, which takes long with its quiet minute.
if (isWanted("rest") || isWanted("page")) await measureDesktop();
const width = Math.max(...rows.map(([name]) => name.length));
for (const [name, value, unit] of rows) {
  // Small values keep a decimal and larger ones get separators: 3.14 becomes "3.1" and 12345.6
  // becomes "12,346".
  const shown = value < 10 ? value.toFixed(1) : Math.round(value).toLocaleString("en");
  console.log(`${name.padEnd(width)}  ${shown.padStart(8)} ${unit}`);
}

/**
 * Takes the median of several starts. The two cases alternate, as the machine may be busier at one time than at
 * another.
 */
async function measureStart() {
  /** @type {Record<number, number[]>} */
  const times = { 1: [], [WORKSPACES]: [] };
  // Five rounds give each case five times, of which the third in order is reported.
  for (let round = 0; round < 5; round++) {
    for (const workspaces of [1, WORKSPACES]) {
      const program = await startProgram({ workspaces });
      times[workspaces].push(program.startMs);
      await program.stop();
    }
  }
  rows.push(["server's start with one workspace", middle(times[1]), "ms"]);
  rows.push([`server's start with ${WORKSPACES}`, middle(times[WORKSPACES]), "ms"]);
}

async function measureServer() {
  // startProgram runs prepare before it takes its start time, so making the files isn't part of
  // startMs.
  const program = await startProgram({ prepare: (home, folders) => makeYear(home, folders[0]) });
  const { ids, call, pid, startMs, stop } = program;
  try {
    rows.push(["server's start with the large folder", startMs, "ms"]);
    const { session } = await call("POST", `/workspace/${ids[0]}/files/sessions`, { body: {} });
    const listing = `/files/sessions/${session.id}/catalog/snapshot?prefix=folder-7`;
    rows.push(["one folder's listing", await middleTime(() => call("GET", listing)), "ms"]);

    // The long conversation used below exists only for the development engine. The finally block
    // still stops the program on this way out.
    if (IS_REAL) return;
    const body = { parts: [{ type: "text", text: `/slow ${STREAM_MS}` }] };
    await call("POST", `/workspace/${ids[0]}/opencode/session/${LONG}/prompt_async`, { body });
    // wchar counts the bytes that a process has handed to write calls, to disk or not. This
    // program reads nothing from the engine during the wait, so the difference shows what others
    // have asked of it.
    const sent = await sumOf(pid, "io", "wchar", isEngine);
    await sleep(STREAM_MS);
    rows.push([
      "read by task recovery in 20 s",
      ((await sumOf(pid, "io", "wchar", isEngine)) - sent) / 1024,
      "KiB",
    ]);
  } finally {
    await stop();
  }
}

/** Changes settings during an answer. The person stops the answer a moment later. */
async function measureReload() {
  // Each case gets a server and a home of its own, so the second doesn't inherit engines or
  // conversations from the first.
  for (const workspaces of [1, OPEN_WORKSPACES]) {
    const { ids, call, request, pid, stop } = await startProgram({ workspaces });
    const leaving = new AbortController();
    try {
      const engine = `/workspace/${ids[0]}/opencode`;
      const { id } = await call("POST", `${engine}/session`, { body: {} });
      // Called before the prompt, so that the stream is already being opened when the answer
      // begins.
      const words = followWords(() => request("GET", `${engine}/event`, { signal: leaving.signal }), leaving);
      // The answer has to outlast the first words, the reload and the ten seconds after it, or the
      // stop would find nothing to end. Hence twice STREAM_MS.
      const body = { parts: [{ type: "text", text: `/talk ${2 * STREAM_MS}` }] };
      await call("POST", `${engine}/session/${id}/prompt_async`, { body });
      // The reload must hit an answer that is well under way, not its beginning.
      await until("the first words", () => words.length > 10);
      const changed = performance.now();
      await call("POST", `/workspace/${ids[0]}/engine/reload`, { body: {} });
      const reloadMs = performance.now() - changed;
      await sleep(STREAM_MS / 2);
      const since = words.filter((at) => at > changed);
      // The first pause counts from the moment of the change, the others from the word before.
      // With the change at 1000 and words at 1040, 1100 and 1900, the pauses are 40, 60 and 800.
      const pauses = since.map((at, index) => at - (since[index - 1] ?? changed));
      const stopped = performance.now();
      await call("POST", `${engine}/session/${id}/abort`, { body: {} });
      const of = `with ${workspaces} workspace${workspaces === 1 ? "" : "s"}`;
      rows.push([`longest pause between words at a reload ${of}`, Math.max(...pauses), "ms"]);
      rows.push([`"Stop" after it ${of}`, performance.now() - stopped, "ms"]);
      rows.push([`the reload itself ${of}`, reloadMs, "ms"]);
      // RssAnon leaves out pages backed by files. Several engines share those, and a sum over the
      // processes would count them more than once.
      rows.push([
        `the engines' memory then ${of}`,
        (await sumOf(pid, "status", "RssAnon", isEngine)) / 1024,
        "MiB",
      ]);
    } finally {
      // Must come before the stop: followWords ignores a broken stream only once its signal is
      // aborted.
      leaving.abort();
      await stop();
    }
  }
}

/** Notes when each piece of an answer arrives. Opens the stream again whenever it ends, as the page does. */
function followWords(open, { signal }) {
  const words = [];
  const follow = async () => {
    while (!signal.aborted) {
      const { body } = await open();
      // The decoder keeps characters whole that are split between pieces. A piece with several
      // deltas is noted once, as they arrive at the same moment.
      for await (const text of body.pipeThrough(new TextDecoderStream()))
        if (text.includes("message.part.delta")) words.push(performance.now());
    }
  };
  follow().catch((error) => {
    // Nobody awaits this promise, so an error thrown here is an unhandled rejection, which ends
    // the process. A stream that fails midway thus can't pass for a long pause.
    if (!signal.aborted) throw error;
  });
  return words;
}

async function measureDesktop() {
  const start = performance.now();
  const desktop = await startDesktop({ prepare: prepareProfile });
  try {
    await desktop.isReady();
    // The clock has run since before startDesktop, so the time for preparing the profile is taken
    // off again.
    rows.push(["app's start until the engine runs", performance.now() - start - desktop.preparedMs, "ms"]);
    await sleep(QUIET_MS);
    // The rest comes first, as the page measurements start an answer and would leave work behind.
    if (isWanted("rest")) await measureRest(desktop);
    if (isWanted("page") && !IS_REAL) await measureEarlierMessages(desktop);
    if (isWanted("page")) await measureStreaming(desktop);
  } finally {
    await desktop.stop();
  }
}

async function measureRest({ pid }) {
  const used = await Promise.all(PARTS.map(([, isMeant]) => processorTime(pid, isMeant)));
  const from = performance.now();
  await sleep(REST_MS);
  for (const [index, [name, isMeant]] of PARTS.entries()) {
    // Each part is read in turn and divided by the time up to its own reading, so the later ones
    // aren't overstated. 600 ms of work in 60,000 ms gives 1 %. Several busy cores can give more
    // than 100 %.
    const share = ((await processorTime(pid, isMeant)) - used[index]) / (performance.now() - from);
    rows.push([`processor at rest: ${name}`, share * 100, "% of a core"]);
  }
}

async function measureEarlierMessages({ act, click, evaluate }) {
  const messages = () => evaluate('__tidewellControl.query({ id: "messages" }).result.length');
  await act("conversation.open", { id: LONG });
  // Waits for a count other than zero, as zero is falsy. The conversation is then on the page with
  // its latest messages.
  await until("the conversation", messages);
  const clicked = performance.now();
  // The count is taken before the click, since messages that arrive quickly would otherwise be in
  // it already and the wait for more would not end. Each click waits for the one before to take
  // effect.
  for (let done = 0; done < CLICKS; done++) {
    const before = await messages();
    await click("Show earlier messages");
    await until("earlier messages", async () => (await messages()) > before);
  }
  rows.push([`${CLICKS} clicks on "Show earlier messages"`, performance.now() - clicked, "ms"]);
}

async function measureStreaming({ pid, act, evaluate, send }) {
  await act("conversation.new");
  await act("prompt.send", { text: `/talk ${STREAM_MS}` });
  // write_bytes counts what is bound for storage, unlike wchar, which includes pipes and sockets.
  const written = await sumOf(pid, "io", "write_bytes", isChromium);
  // Starts the clock before the typing, which runs within the same 20 seconds. The 40 keys take at
  // least 4 of them.
  const end = sleep(STREAM_MS);
  await evaluate('document.querySelector(".composer textarea").focus()');
  const pressed = [];
  for (let key = 0; key < KEYS; key++) {
    await sleep(100);
    const at = performance.now();
    await send("Input.insertText", { text: "a" });
    // An animation frame's callback runs before the page is painted. The timer set in it fires
    // afterwards, so the time covers the key's way to the screen.
    await evaluate("new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))");
    pressed.push(performance.now() - at);
  }
  rows.push(["a key while an answer streams", middle(pressed), "ms"]);
  await end;
  const bytes = (await sumOf(pid, "io", "write_bytes", isChromium)) - written;
  rows.push(["written by Chromium in 20 s of streaming", bytes / 1024 ** 2, "MiB"]);
}

/**
 * Writes the app's list of workspaces, with the first one selected. That one also gets the large
 * folder and the conversations, so the app opens with the heaviest.
 */
async function prepareProfile(home, userData) {
  const folders = Array.from({ length: WORKSPACES }, (_, index) => join(home, `work-${index}`));
  for (const folder of folders) await mkdir(folder);
  const workspaces = folders.map((path, index) => ({ id: `ws_${index}`, path, workspaceType: "local" }));
  const list = { selectedId: "ws_0", activeId: "ws_0", watchedId: "ws_0", workspaces };
  await writeFile(join(userData, "tidewell-workspaces.json"), JSON.stringify(list));
  await makeYear(home, folders[0]);
}

/** Makes the folder's files, and conversations about it in the development engine's form. */
async function makeYear(home, folder) {
  for (let index = 0; index < FOLDERS; index++) {
    const path = join(folder, `folder-${index}`);
    await mkdir(path);
    const names = Array.from({ length: FILES_EACH }, (_, file) => join(path, `file-${file}.txt`));
    // Writes one folder's files at once but the folders in turn, so that no more than 100 files
    // are open at a time.
    await Promise.all(names.map((name) => writeFile(name, "")));
  }
  const now = Date.now();
  // Runs once more than CONVERSATIONS: the last turn makes the long one. Each conversation is a
  // second older than the one before, so ses_0 is the newest and the long one the oldest.
  for (let index = 0; index <= CONVERSATIONS; index++) {
    const id = index === CONVERSATIONS ? LONG : `ses_${index}`;
    const time = { created: now - index * 1000, updated: now - index * 1000 };
    const store = join(home, ".local/share/opencode/dev-engine/sessions", id);
    await mkdir(join(store, "messages"), { recursive: true });
    const session = { id, title: `Conversation ${index}`, directory: folder, time };
    await writeFile(join(store, "session.json"), JSON.stringify(session));
    for (let at = 0; at < (id === LONG ? MESSAGES : 2); at++) {
      // Messages are a second apart and end just before now: of 5,000, number 0 is 5,000 seconds
      // old and number 4,999 one second.
      const message = messageOf(id, at, now - (MESSAGES - at) * 1000);
      await writeFile(join(store, "messages", `${message.info.id}.json`), JSON.stringify(message));
    }
  }
}

function messageOf(sessionID, at, created) {
  // Padded, so that the order of the names is that of the messages: msg_000002 sorts before
  // msg_000010, while msg_2 would come after msg_10.
  const idOf = (index) => `msg_${String(index).padStart(6, "0")}`;
  const model = { providerID: "dev", modelID: "echo" };
  // Even numbers are the person's messages, odd ones the answers. Message 3 is thus an answer with
  // msg_000002 as its parent.
  const ofRole =
    at % 2 === 0
      ? { role: "user", model, time: { created } }
      : {
          role: "assistant",
          ...model,
          parentID: idOf(at - 1),
          finish: "stop",
          time: { created, completed: created },
        };
  const part = {
    id: `prt_${at}`,
    sessionID,
    messageID: idOf(at),
    type: "text",
    text: `Message ${at}. `.repeat(40),
  };
  return { info: { id: idOf(at), sessionID, agent: "build", ...ofRole }, parts: [part] };
}

function isChromium(command) {
  return command.includes("chromium");
}

/** Adds up a number of `/proc/<pid>/<file>` over the matching processes below this one. Memory is in KiB there. */
async function sumOf(pid, file, name, isMeant) {
  let sum = 0;
  // Leaves out the process itself, as descendants() returns only those below it.
  for (const child of await descendants(pid)) {
    // A process may end after it was listed. Its files then read as empty, which matches no
    // pattern and adds 0.
    const read = (one) => readFile(`/proc/${child}/${one}`, "utf8").catch(() => "");
    if (isMeant(await read("cmdline")))
      sum += Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(await read(file))?.[1] ?? 0);
  }
  return sum;
}

/** Returns the processor time of the process and all below it, as far as they match, in milliseconds. */
async function processorTime(pid, isMeant) {
  let nanoseconds = 0;
  // Unlike sumOf, this includes the process itself, as the app's own part is measured too.
  for (const one of [pid, ...(await descendants(pid))]) {
    const tasks = `/proc/${one}/task`;
    // An ended process has an empty command line, which the app's own pattern accepts. It still
    // adds nothing, as the list of its threads is then empty.
    if (!isMeant(await readFile(`/proc/${one}/cmdline`, "utf8").catch(() => ""))) continue;
    for (const task of await readdir(tasks).catch(() => [])) {
      const text = await readFile(`${tasks}/${task}/schedstat`, "utf8").catch(() => "");
      // The first number in schedstat is the thread's time on a processor in nanoseconds, and
      // parseInt stops at the blank after it. Empty text gives NaN, which becomes 0.
      nanoseconds += Number.parseInt(text, 10) || 0;
    }
  }
  return nanoseconds / 1e6;
}

async function middleTime(work) {
  const times = [];
  // The runs follow one another, so none waits for another. The middle of nine keeps a slow first
  // run out of the figure.
  for (let run = 0; run < 9; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return middle(times);
}

function middle(values) {
  // toSorted leaves the caller's array in its order, and the comparison is needed because the
  // default one sorts numbers as text. With an even count, this takes the upper of the two middle
  // values: index 20 of 40.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];
}
