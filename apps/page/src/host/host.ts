// Where the page runs: in the desktop app, which has a server of its own, or in a browser.
import type { ServerAddress } from "../server/request.ts";
import type { Workspace } from "../server/shapes.ts";

export interface Host {
  appName: string;
  /**
   * The server as it is now; it may have moved since the last time. Nothing while there is no folder to serve.
   * Fails with the reason when the server didn't start.
   */
  connect(): Promise<ServerAddress | undefined>;
  /**
   * Asks the person for a folder, beginning beside `near`; nothing when they think better of it. Absent where there is
   * no such dialog; fails where it can't be shown.
   */
  pickFolder?(near: string | undefined): Promise<string | undefined>;
  /** Makes a workspace of a folder and gives its id, or nothing when that is the server's first one. */
  openFolder(path: string): Promise<string | undefined>;
  /** Remembers the choice for the next start. */
  select(workspace: Workspace): Promise<void>;
  /** Shows a page of the web to the person. */
  openLink(url: string): Promise<void>;
  /** Closes what belongs to a deleted conversation, such as its browser tabs. */
  leaveConversation?(id: string): Promise<void>;
  /** Tells the person something while the page is not in front. */
  notify?(title: string, body: string): Promise<void>;
  /** Starts server and engine once more after a failure. Absent where the page can only wait for them. */
  restart?(): Promise<void>;
  /**
   * A page that nobody sees gives its connection back: browsers make only a few to each server, and every page keeps
   * one for the engine's events.
   */
  restsWhenHidden?: boolean;
  /** Takes a token that the person has typed. An empty one forgets it. Absent where none is needed. */
  signIn?(token: string): void;
}

/** The server wants a token that the page doesn't have. */
export class TokenMissing extends Error {}

/** The server doesn't run, and nothing but `restart` will start it. */
export class NotRunning extends Error {}
