// Data that all processes with the same home folder share: sessions, messages, provider credentials and MCP sign-ins.
// Each record is one file, replaced by rename and read at each use. So there is no need for a lock or a cache.
// Everything is synchronous, so that updates within a process can't mix.
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

const SAFE_ID = /^[A-Za-z0-9_-]{1,128}$/;

let latest = 0;
/** Returns the time in ms, always later than at the last call, so that stored times keep the order of events. */
export function tick() {
  latest = Math.max(Date.now(), latest + 1);
  return latest;
}

export function newId(prefix) {
  return `${prefix}_${tick().toString(36).padStart(9, "0")}${randomBytes(6).toString("hex")}`;
}

/** Makes an id that holds the time, by which a list can begin at this session. */
function sessionIdAt(time) {
  const turnedRound = 2 ** 48 - 1 - ((time * 2 ** 12) % 2 ** 48);
  return `ses_${turnedRound.toString(16).padStart(12, "0")}${randomBytes(6).toString("hex")}`;
}

export class Store {
  #home;

  constructor(home) {
    this.#home = home;
  }

  createSession(directory, title = `New session - ${new Date().toISOString()}`) {
    const now = tick();
    const session = { id: sessionIdAt(now), title, directory, time: { created: now, updated: now } };
    mkdirSync(this.#path("sessions", session.id, "messages"), { recursive: true, mode: 0o700 });
    writeJson(this.#path("sessions", session.id, "session.json"), session);
    return session;
  }

  session(id) {
    return SAFE_ID.test(id) ? readJson(this.#path("sessions", id, "session.json")) : undefined;
  }

  /** Returns all sessions, the last changed one first. */
  sessions() {
    const sessions = listFolder(this.#path("sessions")).map((id) => this.session(id));
    return sessions.filter(Boolean).sort((a, b) => b.time.updated - a.time.updated);
  }

  /** Applies `change` to the file's present content, as another process may have written it meanwhile. */
  updateSession(id, change = (_session) => {}) {
    const session = this.session(id);
    if (!session) return undefined;
    change(session);
    session.time.updated = tick();
    writeJson(this.#path("sessions", id, "session.json"), session);
    return session;
  }

  removeSession(id) {
    rmSync(this.#path("sessions", id), { recursive: true, force: true });
  }

  /** Returns a session's messages, oldest first. */
  messages(sessionId) {
    const folder = this.#path("sessions", sessionId, "messages");
    const messages = listFolder(folder).map((name) => readJson(join(folder, name)));
    return messages.filter(Boolean).sort((a, b) => a.info.time.created - b.info.time.created);
  }

  message(sessionId, id) {
    return SAFE_ID.test(id)
      ? readJson(this.#path("sessions", sessionId, "messages", `${id}.json`))
      : undefined;
  }

  /** Saves a message, unless the session was removed. */
  saveMessage(message) {
    const folder = this.#path("sessions", message.info.sessionID, "messages");
    if (existsSync(folder)) writeJson(join(folder, `${message.info.id}.json`), message);
  }

  /** Reads a record whose name comes from outside. `kind` is "auth", "mcp-auth" or a folder of a session. */
  record(kind, name) {
    return readJson(this.#path(kind, fileName(name)));
  }

  saveRecord(kind, name, value) {
    const path = this.#path(kind, fileName(name));
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeJson(path, value);
  }

  removeRecord(kind, name) {
    rmSync(this.#path(kind, fileName(name)), { force: true });
  }

  recordNames(kind) {
    const names = listFolder(this.#path(kind)).filter((name) => name.endsWith(".json"));
    return names.map((name) => Buffer.from(name.slice(0, -5), "base64url").toString());
  }

  #path(...parts) {
    return join(this.#home, ...parts);
  }
}

const fileName = (name) => `${Buffer.from(name).toString("base64url")}.json`;

function listFolder(path) {
  try {
    return readdirSync(path).filter((name) => !name.endsWith(".tmp"));
  } catch (error) {
    if (error.code === "ENOENT") return [];
    throw error;
  }
}

function readJson(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    if (error.code === "ENOENT") return undefined;
    throw error;
  }
}

export function writeJson(path, value) {
  const temporary = `${path}.${randomBytes(6).toString("hex")}.tmp`;
  try {
    writeFileSync(temporary, JSON.stringify(value), { mode: 0o600, flag: "wx" });
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
