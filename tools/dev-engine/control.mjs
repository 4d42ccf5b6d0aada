// Control for tests: logs of requests to the engine, faults at its start, and faults on call. Active only if the home
// folder contains `start.json`, so that nobody's keys end up in a log.
import { appendFileSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { RULE_SHAPES, Rules } from "../control.mjs";
import { checked, HttpError } from "../http.mjs";
import { writeJson } from "./store.mjs";

const START = {
  times: "number?",
  delayMs: "number?",
  waitsFor: "string?",
  ignoreSigterm: "boolean?",
  print: "array?",
  exit: "number?",
  fail: "array?",
  hold: "array?",
};

/** Takes this process's entry from `start.json`. Returns undefined if there is no such file. */
export function openControl(home, generation, fail) {
  const file = join(home, "start.json");
  if (!existsSync(file)) return undefined;
  try {
    // Each process takes the first entry. An empty list gives an entry without settings, so
    // logging and the verbs still work.
    const [start = {}, ...others] = JSON.parse(readFileSync(file, "utf8"));
    const control = new Control(home, generation, checked(start, START));
    const isLine = ([stream, text]) => ["out", "err"].includes(stream) && typeof text === "string";
    if (!(start.print ?? []).every(isLine)) throw new Error('"print" holds [stream, text, repeat?]');
    // Counts down for the next process: `times: 2` is written back as 1, and at 1 the entry is
    // removed. An entry without `times` stays and applies to each later start. This comes after
    // the checks, so an invalid entry remains in the file.
    if (start.times > 1) writeJson(file, [{ ...start, times: start.times - 1 }, ...others]);
    else if (start.times !== undefined) writeJson(file, others);
    return control;
  } catch (error) {
    return fail(`${file}: ${error.message}`);
  }
}

class Control {
  #home;
  #generation;
  #rules = new Rules();

  constructor(home, generation, start) {
    this.#home = home;
    this.#generation = generation;
    this.start = start;
    for (const kind of ["hold", "fail"]) {
      for (const rule of start[kind] ?? []) this.#rules.add(kind, checked(rule, RULE_SHAPES[kind]));
    }
  }

  /**
   * Writes synchronously, so a line is in the file before the caller goes on, for instance before
   * a signal ends the process. The mode takes effect only when the file is created; it matters
   * because these logs hold environments and headers.
   */
  log(name, record) {
    const line = { at: Date.now(), pid: process.pid, generation: this.#generation, ...record };
    appendFileSync(join(this.#home, `${name}.jsonl`), `${JSON.stringify(line)}\n`, { mode: 0o600 });
  }

  /**
   * `port` is null when the process ends without listening.
   */
  logProcess(port) {
    this.log("processes", { argv: process.argv, env: process.env, cwd: process.cwd(), port });
  }

  logCall({ method, path, query, headers, body }, text, authorized) {
    // Keeps the raw text if there is no parsed body, and null if the call had no text either.
    // Spreading the query into pairs preserves repeated names.
    this.log("calls", { method, path, query: [...query], headers, body: body ?? (text || null), authorized });
  }

  /** Returns true if a rule has answered the call. */
  intercept(call) {
    return this.#rules.intercept(call);
  }

  /** Answers POST `/__dev/<verb>`. */
  async handle({ method, segments, body, directory }, engine) {
    // A lookup through a Map finds only the table's own entries. With `VERBS[name]`, a path such
    // as `/__dev/constructor` would find an inherited property.
    const verb = new Map(Object.entries(VERBS)).get(segments[1]);
    if (method !== "POST" || segments.length !== 2 || !verb) throw new HttpError(404, "No such verb");
    return {
      ok: true,
      ...(await verb.run(checked(body, verb.shape), { ...engine, rules: this.#rules, directory })),
    };
  }
}

/** The verbs of POST `/__dev/<verb>`, with their bodies and effects. */
const VERBS = {
  hold: { shape: RULE_SHAPES.hold, run: (rule, { rules }) => rules.add("hold", rule) },
  fail: { shape: RULE_SHAPES.fail, run: (rule, { rules }) => rules.add("fail", rule) },
  release: { shape: RULE_SHAPES.release, run: (rule, { rules }) => rules.release(rule) },
  session: {
    shape: { id: "string" },
    run({ id, type }, { agent, directory }) {
      // Null must be given explicitly: a missing `type` is undefined and is refused too.
      if (type !== null && typeof type !== "string") throw new HttpError(400, '"type" must be text or null');
      agent.forceStatus(directory, id, type);
    },
  },
  permission: {
    shape: { sessionID: "string", permission: "string", patterns: "array", always: "array" },
    // `metadata` is empty unless the body has its own. The new request's id goes into the answer,
    // so that a test can reply to it.
    run: (details, { agent, directory }) => ({
      id: agent.instance(directory).requests.raise("permission", { metadata: {}, ...details }).id,
    }),
  },
  event: {
    shape: { payload: "object" },
    // Goes straight to the streams, marked as raw, and not through the instance's `emit`, so
    // plugins do not hear of the event.
    run: ({ payload }, { streams, directory }) => streams.publish(directory, payload, true),
  },
  crash: {
    shape: {},
    // SIGKILL cannot be caught, so neither the signal log nor the orderly shutdown runs, and the
    // call gets no answer.
    run: (_details, _engine) => process.kill(process.pid, "SIGKILL"),
  },
};
