// The frames of one page, kept up to date from the browser's notices. Frames of other sites run in processes of their
// own.

import type { Frame } from "../page.ts";
import type { Session } from "./chromium.ts";
import type { FrameFacts } from "./protocol.ts";

/** Name for the world of the page's own scripts. */
export const PAGE_WORLD = "page";

export class PageFrame implements Frame {
  readonly id: string;
  readonly parent: PageFrame | undefined;
  children: PageFrame[] = [];
  url = "";
  origin = "null";
  documentId = "";
  detached = false;
  /** The script context of each world, by the browser's two names. The number is valid within one session only. */
  readonly contexts = new Map<string, { id: number; uniqueId: string }>();
  session: Session;

  constructor(id: string, parent: PageFrame | undefined, session: Session) {
    this.id = id;
    this.parent = parent;
    this.session = session;
  }
}

interface Context {
  frame: PageFrame;
  world: string;
}

export class FrameTree {
  readonly main: PageFrame;
  readonly #frames = new Map<string, PageFrame>();
  /** Script contexts by their number, which is valid within one session only. */
  readonly #contexts = new WeakMap<Session, Map<number, Context>>();

  constructor(mainId: string, session: Session) {
    this.main = new PageFrame(mainId, undefined, session);
    this.#frames.set(mainId, this.main);
  }

  /** Follows the frames of a process. Must be called before the session's target runs. */
  follow(session: Session): void {
    const contexts = new Map<number, Context>();
    this.#contexts.set(session, contexts);
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) =>
      this.#attach(frameId, parentFrameId, session),
    );
    session.on("Page.frameNavigated", ({ frame }) => this.#navigated(frame, session));
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      const frame = this.get(frameId);
      if (frame) frame.url = url;
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      // "swap": the frame has moved to another process and still exists.
      if (reason !== "swap") this.#detach(frameId);
    });
    session.on("Runtime.executionContextCreated", ({ context }) => {
      const frame = this.get(context.auxData?.frameId ?? "");
      if (!frame) return;
      const world = context.auxData?.isDefault ? PAGE_WORLD : context.name;
      contexts.set(context.id, { frame, world });
      frame.contexts.set(world, context);
      frame.session = session;
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      contexts.delete(executionContextId);
    });
    session.on("Runtime.executionContextsCleared", () => contexts.clear());
  }

  get(id: string): PageFrame | undefined {
    return this.#frames.get(id);
  }

  /** Returns the frame and the world that a script context belongs to. */
  context(session: Session, id: number): Context | undefined {
    return this.#contexts.get(session)?.get(id);
  }

  all(): PageFrame[] {
    const list: PageFrame[] = [];
    const add = (frame: PageFrame) => {
      list.push(frame);
      frame.children.forEach(add);
    };
    add(this.main);
    return list;
  }

  detachAll(): void {
    this.#detach(this.main.id);
  }

  #attach(id: string, parentId: string, session: Session): PageFrame | undefined {
    const known = this.get(id);
    const parent = this.get(parentId);
    if (known || !parent) return known;
    const frame = new PageFrame(id, parent, session);
    parent.children.push(frame);
    this.#frames.set(id, frame);
    return frame;
  }

  #navigated(facts: FrameFacts, session: Session): void {
    const frame = this.get(facts.id) ?? this.#attach(facts.id, facts.parentId ?? "", session);
    if (!frame) return;
    for (const child of frame.children) this.#detach(child.id);
    frame.session = session;
    frame.url = facts.url + (facts.urlFragment ?? "");
    // Chromium writes "://" for an opaque origin.
    frame.origin = facts.securityOrigin === "://" ? "null" : facts.securityOrigin;
    frame.documentId = facts.loaderId;
  }

  #detach(id: string): void {
    const frame = this.get(id);
    if (!frame) return;
    for (const child of [...frame.children]) this.#detach(child.id);
    frame.detached = true;
    this.#frames.delete(id);
    if (frame.parent) frame.parent.children = frame.parent.children.filter((child) => child !== frame);
  }
}
