// The scripts of one page, kept the same in all processes of the page.

import type { PageScript } from "../page.ts";
import { callOf } from "../page-scripts.ts";
import type { Session } from "./chromium.ts";
import { PAGE_WORLD } from "./frames.ts";

interface Installed {
  script: PageScript;
  /** The identifier of the script in each session, known once the browser has answered. */
  identifiers: Map<Session, { known?: string; answer: Promise<string | undefined> }>;
}

export class InstalledScripts {
  readonly #scripts = new Map<string, Installed>();
  readonly #worlds = new Set<string>();
  readonly #sessions = new Set<Session>();

  constructor(scripts: Iterable<[string, PageScript]>) {
    for (const [key, script] of scripts) this.set(key, script);
  }

  /** Sends all scripts at once, in order. Must be called while the session's target waits to run. */
  install(session: Session): void {
    this.#sessions.add(session);
    for (const world of this.#worlds) addWorld(session, world);
    for (const installed of this.#scripts.values()) add(session, installed, true);
  }

  forget(session: Session): void {
    this.#sessions.delete(session);
    for (const { identifiers } of this.#scripts.values()) identifiers.delete(session);
  }

  /**
   * Sets a script for all later documents. A replaced script keeps its place in the order, which is also the order in
   * which scripts hear of events.
   */
  set(key: string, script: PageScript): void {
    const previous = this.#scripts.get(key);
    if (previous?.script.world === script.world && previous.script.source === script.source) return;
    const installed: Installed = { script, identifiers: new Map() };
    this.#scripts.set(key, installed);
    const isNewWorld = script.world !== PAGE_WORLD && !this.#worlds.has(script.world);
    if (isNewWorld) this.#worlds.add(script.world);
    const later = previous ? this.#after(key) : [];
    for (const session of this.#sessions) {
      if (previous) remove(session, previous);
      if (isNewWorld) addWorld(session, script.world);
      add(session, installed, false);
      for (const other of later) {
        remove(session, other);
        add(session, other, false);
      }
    }
  }

  #after(key: string): Installed[] {
    const keys = [...this.#scripts.keys()];
    return [...this.#scripts.values()].slice(keys.indexOf(key) + 1);
  }
}

function addWorld(session: Session, world: string): void {
  void session.send("Runtime.addBinding", { name: "toShell", executionContextName: world });
  void session.send("Page.addScriptToEvaluateOnNewDocument", {
    source: callOf("world.js"),
    worldName: world,
    runImmediately: true,
  });
}

function add(session: Session, { script, identifiers }: Installed, runImmediately: boolean): void {
  const added = session.send("Page.addScriptToEvaluateOnNewDocument", {
    source: script.source,
    ...(script.world !== PAGE_WORLD && { worldName: script.world }),
    // Needed for a window that a site opens and fills by script: its document was there before.
    runImmediately,
  });
  const answer = added.then(
    ({ identifier }) => {
      entry.known = identifier;
      return identifier;
    },
    () => undefined,
  );
  const entry: { known?: string; answer: Promise<string | undefined> } = { answer };
  identifiers.set(session, entry);
}

/** Removes a script, at once where possible, as the next document may be about to start. */
function remove(session: Session, { identifiers }: Installed): void {
  const entry = identifiers.get(session);
  const send = (identifier: string | undefined) => {
    if (identifier) void session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier });
  };
  if (entry?.known) send(entry.known);
  else void entry?.answer.then(send);
}
