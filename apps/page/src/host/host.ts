// The page's surroundings: the desktop app, which has a server of its own, or a browser.
import type { ServerAddress } from "../server/request.ts";
import type { Workspace } from "../server/shapes.ts";

export interface Host {
  appName: string;
  /**
   * Returns the server's present address, which may have changed since the last call. Returns undefined while there is
   * no folder to serve. Fails with the reason if the server didn't start.
   */
  connect(): Promise<ServerAddress | undefined>;
  /**
   * Asks the person for a folder, beginning beside `near`. Returns undefined if they cancel, and fails if the dialog
   * can't be shown. Absent if there is no such dialog.
   */
  pickFolder?(near: string | undefined): Promise<string | undefined>;
  /**
   * Makes a workspace of a folder. Returns its id, or an empty text if it is the server's first one. Returns undefined if
   * the person has refused the folder after all.
   */
  openFolder(path: string): Promise<string | undefined>;
  /** Returns the path of a file that the person has chosen, or an empty text. Absent where only the content is known. */
  pathOf?(file: File): string;
  /** Remembers the workspace on screen: its folder may be asked about now, and is opened at the next start. */
  select(workspace: Workspace): Promise<void>;
  /** Shows a page of the web to the person. */
  openLink(url: string): Promise<void>;
  /** Closes what belongs to a deleted conversation, such as its browser tabs. */
  leaveConversation?(id: string): Promise<void>;
  /** Tells the person something while the page is not in front. */
  notify?(title: string, body: string): Promise<void>;
  /** Starts server and engine once more after a failure. Absent if the page can only wait for them. */
  restart?(): Promise<void>;
  /**
   * Whether a hidden page gives its connection back. Browsers make only a few to each server, and every page keeps one
   * for the engine's events.
   */
  restsWhenHidden?: boolean;
  /** Takes a token that the person has typed. An empty one deletes the stored token. Absent if no token is needed. */
  signIn?(token: string): void;
}

/** Thrown when the server wants a token that the page doesn't have. */
export class TokenMissing extends Error {}

/** Thrown when the server doesn't run, and nothing but `restart` will start it. */
export class NotRunning extends Error {}
