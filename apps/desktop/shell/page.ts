// One page of a partition: an app window's content or a tab of the built-in browser.
import type { Notices } from "./emitter.ts";

/** A text that runs in every document of a page, frames included, before the document's own scripts. */
export interface PageScript {
  /**
   * "page" is the world of the page's own scripts. Any other name is a world apart, which shares nothing but the
   * document and has `shell.send(name, value)` and `shell.on(name, handler)` to speak with this process.
   * Of key presses and right clicks, pages and worlds get a copy, which is not `isTrusted`. In `SHELL_WORLD`, and there
   * alone, `event === shell.copy` tells it from what a page made up.
   */
  world: string;
  source: string;
}

/** The same object for the life of the frame, also when it moves to another process. */
export interface Frame {
  readonly id: string;
  readonly url: string;
  /** "null" for an opaque origin. */
  readonly origin: string;
  readonly parent: Frame | undefined;
  /** In the order of the document's list of child windows. */
  readonly children: readonly Frame[];
  readonly detached: boolean;
  /** Changes with every document that the frame shows. */
  readonly documentId: string;
}

export interface PageEvents {
  /** Before the main frame leaves its document. `refuse` must be called at once, not later. */
  "will-navigate": { url: string; userGesture: boolean; refuse(): void };
  /** A navigation of any frame begins; `inPlace` when its document stays. */
  "navigation-started": { isMainFrame: boolean; inPlace: boolean };
  /** The last moment to change the scripts of the document that comes next. */
  "document-requested": undefined;
  /** `url` is what was asked for, also when an error of the browser stands there. */
  navigated: {
    url: string;
    inPlace: boolean;
    /** A script has changed the address, and maybe nothing else. */
    isRewritten?: boolean;
  };
  /** The page asked for a window. In the app's partition none opens; elsewhere "page-opened" of the partition follows. */
  "new-window": { url: string; userGesture: boolean; inBackground: boolean };
  title: string;
  /** `hasBadCertificate` may have another answer. */
  certificate: undefined;
  zoom: number;
  loading: boolean;
  loaded: undefined;
  /** From a world apart. Frames of other sites run it too: look at the frame. */
  message: { frame: Frame; world: string; name: string; value: unknown };
  /** `alert`, `confirm`, `prompt`, `beforeunload`. Without a handler it is dismissed. */
  dialog: PageDialog;
  /** A site's server wants a name and a password before it answers. With null its refusal is shown. */
  login: { origin: string; answer(login: { username: string; password: string } | null): void };
  /** Of pages out of sight: the site wants files from the user's computer. Not answered, it gets none. */
  "file-chooser": { isMultiple: boolean; isFolder: boolean; choose(paths: string[]): Promise<void> };
  "context-menu": ContextMenuFacts;
  /** A picture of the page, while a screencast runs and something moves. */
  screencast: Buffer;
  crashed: { reason: string };
  destroyed: undefined;
}

export interface PageDialog {
  kind: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  defaultText: string;
  answer(accept: boolean, text?: string): void;
}

/** What lies under a right click that the page left to the shell. */
export interface ContextMenuFacts {
  x: number;
  y: number;
  isEditable: boolean;
  selectionText: string;
  linkUrl: string;
  mediaType: "none" | "image";
  sourceUrl: string;
  hasImageContents: boolean;
  misspelledWord: string;
  dictionarySuggestions: string[];
  editFlags: {
    canUndo: boolean;
    canRedo: boolean;
    canCut: boolean;
    canCopy: boolean;
    canPaste: boolean;
    canSelectAll: boolean;
  };
}

export type EditCommand =
  "undo" | "redo" | "cut" | "copy" | "paste" | "pasteAndMatchStyle" | "delete" | "selectAll";

export interface MouseInput {
  type: "mousePressed" | "mouseReleased" | "mouseMoved" | "mouseWheel";
  x: number;
  y: number;
  button?: "none" | "left" | "middle" | "right" | "back" | "forward";
  buttons?: number;
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
  /** Bits: Alt 1, Ctrl 2, Meta 4, Shift 8. */
  modifiers?: number;
}

export interface KeyInput {
  type: "keyDown" | "keyUp" | "rawKeyDown" | "char";
  key: string;
  code?: string;
  text?: string;
  modifiers?: number;
  windowsVirtualKeyCode?: number;
  autoRepeat?: boolean;
  location?: number;
}

export interface PageInput {
  mouse(input: MouseInput): Promise<void>;
  key(input: KeyInput): Promise<void>;
  /** Types text as an input method would: all at once. */
  text(text: string): Promise<void>;
  /** Shows what an input method has so far; `text` then puts the final text in its place. */
  compose(text: string): Promise<void>;
  edit(command: EditCommand): Promise<void>;
}

export interface Page extends Notices<PageEvents> {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  /** How long ago its scripts asked for the last of what they still wait for; Infinity if for nothing. */
  readonly waitsForDataMs: number;
  /** The page is what a form was answered with. To reload it is to send the form again. */
  readonly isFormAnswer: boolean;
  /** Also of a page that the user wants to see all the same. */
  readonly hasBadCertificate: boolean;
  readonly destroyed: boolean;
  readonly mainFrame: Frame;
  /** All frames, the main one first, parents before their children. */
  readonly frames: readonly Frame[];
  readonly input: PageInput;
  /** Settles when the page has loaded; fails when it cannot be, or the signal fires before it is asked for. */
  load(url: string, signal?: AbortSignal): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  stop(): Promise<void>;
  history(): Promise<{ canGoBack: boolean; canGoForward: boolean }>;
  /** Steps through the history; answers false when there is no such step. */
  go(offset: number): Promise<boolean>;
  /** Runs a script in the page's own world and answers its value as plain data, promises awaited. */
  run(script: string, options?: { userGesture?: boolean }): Promise<unknown>;
  /** With `sameDocument` it fails rather than run in a document that has come in the meantime. */
  runInFrame(
    frame: Frame,
    script: string,
    options?: { userGesture?: boolean; world?: string; sameDocument?: boolean },
  ): Promise<unknown>;
  /**
   * Speaks to `shell.on` of a world apart; answers what its handler answers. With `element`, the browser's number of one
   * in that frame, the handler gets the element itself as its second argument.
   */
  tell(
    world: string,
    name: string,
    value?: unknown,
    frame?: Frame,
    options?: { userGesture?: boolean; element?: number },
  ): Promise<unknown>;
  /** For documents from the next one on. */
  setScript(key: string, script: PageScript): void;
  readonly zoom: number;
  /** Of all pages of its partition, and for its next start as well. */
  setZoom(factor: number): Promise<void>;
  /** `scale`: device pixels of a CSS pixel; the display's own when absent. */
  setSize(width: number, height: number, scale?: number): Promise<void>;
  /** Also while one runs. Exact pictures have every pixel of the display, quick ones one for each CSS pixel at most. */
  startScreencast(kind: "exact" | "quick"): Promise<void>;
  stopScreencast(): Promise<void>;
  capture(options?: { format?: "png" | "jpeg"; quality?: number; fullPage?: boolean }): Promise<Buffer>;
  pdf(): Promise<Buffer>;
  /** The bytes of something that the page has loaded, such as an image. */
  resource(url: string): Promise<Buffer>;
  /** A command of the DevTools protocol, for what this interface lacks. */
  send(method: string, params?: Record<string, unknown>): Promise<Record<string, unknown>>;
  /** The same, to the process in which a frame runs. */
  sendInFrame(
    frame: Frame,
    method: string,
    params?: Record<string, unknown>,
  ): Promise<Record<string, unknown>>;
  bringToFront(): Promise<void>;
  close(): Promise<void>;
}
