// One page of a partition: an app window's content or a tab of the built-in browser.
import type { Notices } from "./emitter.ts";

/** A script that runs in every document of a page, frames included, before the document's own scripts. */
export interface PageScript {
  /**
   * The script's world. "page" is the world of the page's own scripts. Any other name is a world apart, which shares
   * nothing but the document. It has `shell.send(name, value)` and `shell.on(name, handler)` to speak with this
   * process.
   * Pages and worlds get copies of key presses and right clicks, which are not `isTrusted`. In `SHELL_WORLD` alone,
   * `event === shell.copy` tells such a copy from an event that a page made up.
   */
  world: string;
  source: string;
}

/**
 * A frame of a page. The object stays the same for the life of the frame, also when the frame moves to another process.
 */
export interface Frame {
  readonly id: string;
  readonly url: string;
  /** The text "null" for an opaque origin. */
  readonly origin: string;
  readonly parent: Frame | undefined;
  /** Frames inside, in the order of the document's list of child windows. */
  readonly children: readonly Frame[];
  readonly detached: boolean;
  /** Id of the document in the frame. Each new document has another. */
  readonly documentId: string;
}

export interface PageEvents {
  /** The main frame is about to leave its document. `refuse` must be called before the handler returns. */
  "will-navigate": { url: string; userGesture: boolean; refuse(): void };
  /** A navigation of any frame begins. `inPlace` is true when the document stays. */
  "navigation-started": { isMainFrame: boolean; inPlace: boolean };
  /** A new document was requested. This is the last moment to change the scripts that it gets. */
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
  /** `hasBadCertificate` may have changed. */
  certificate: undefined;
  zoom: number;
  loading: boolean;
  loaded: undefined;
  /** The page has copied something, which is taken off its clipboard at once. */
  copied: Promise<Clipping | undefined>;
  /** A script in a world apart called `shell.send`. Frames of other sites run such scripts too, so check the frame. */
  message: { frame: Frame; world: string; name: string; value: unknown };
  /**
   * The page called `alert`, `confirm` or `prompt`, or asks before it unloads. Without a handler, the dialog is
   * dismissed.
   */
  dialog: PageDialog;
  /** A site's server wants a name and a password before it answers. The answer null shows the server's refusal. */
  login: { origin: string; answer(login: { username: string; password: string } | null): void };
  /** A site in a page out of sight wants files from the user's computer. Without an answer, it gets none. */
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

/** What lies under a right click that the page didn't handle itself. */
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
  /** Sum of the held keys: Alt 1, Ctrl 2, Meta 4, Shift 8. */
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

export interface PagePoint {
  x: number;
  y: number;
}

export interface PageInput {
  /** Where the last input of the mouse has left the pointer. */
  readonly pointer: PagePoint;
  mouse(input: MouseInput): Promise<void>;
  /** Clicks as a person does. Other input of the mouse is dropped meanwhile, as it would make a drag of the click. */
  click(at: PagePoint & Pick<MouseInput, "modifiers">): Promise<void>;
  key(input: KeyInput): Promise<void>;
  /** Types text as an input method would: all at once. */
  text(text: string): Promise<void>;
  /** Shows the unfinished text of an input method. `text` then puts the final text in its place. */
  compose(text: string): Promise<void>;
  edit(command: EditCommand): Promise<void>;
}

/** What was copied. */
export interface Clipping {
  /** The texts by their types, such as "text/html". */
  texts: Record<string, string>;
  /** A picture as PNG, in Base64. */
  picture?: string;
}

/** The clipboard that pages out of sight share. Pages of the app's windows have the system's instead. */
export interface PageClipboard {
  /** What was taken from the clipboard last. Each copy is a new object, even if it brings the same text again. */
  readonly last: Clipping | undefined;
  /** Takes what lies on the clipboard, and returns `last`. */
  take(): Promise<Clipping | undefined>;
  /** Puts something there for a press that pastes, and for no longer. */
  paste(clipping: Clipping, press: () => Promise<void>): Promise<void>;
}

export interface Page extends Notices<PageEvents> {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  /** Milliseconds since the page's scripts sent their last request that is still unanswered. Infinity if none is. */
  readonly waitsForDataMs: number;
  /** True while the site owes an answer to what the page's scripts have sent it right after a press. */
  readonly awaitsAnswer: boolean;
  /** True if the page answered a form. Reloading it would send the form again. */
  readonly isFormAnswer: boolean;
  /** Counts the presses of keys and of the pointer's buttons that the page has got. */
  readonly presses: number;
  /** True for a bad certificate, also if the user wants to see the page all the same. */
  readonly hasBadCertificate: boolean;
  readonly destroyed: boolean;
  readonly mainFrame: Frame;
  /** All frames, the main one first, parents before their children. */
  readonly frames: readonly Frame[];
  readonly input: PageInput;
  readonly clipboard: PageClipboard;
  /**
   * Loads an address, and settles when the page has loaded. Throws if the page can't be loaded, or if the signal fires
   * before the request.
   */
  load(url: string, signal?: AbortSignal): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  stop(): Promise<void>;
  history(): Promise<{ canGoBack: boolean; canGoForward: boolean }>;
  /** Steps through the history. Returns false when there is no such step. */
  go(offset: number): Promise<boolean>;
  /** Runs a script in the page's own world. Returns its value as plain data; a promise is awaited. */
  run(script: string, options?: { userGesture?: boolean }): Promise<unknown>;
  /** Runs a script in a frame. With `sameDocument`, it throws if the frame shows another document by now. */
  runInFrame(
    frame: Frame,
    script: string,
    options?: { userGesture?: boolean; world?: string; sameDocument?: boolean },
  ): Promise<unknown>;
  /**
   * Calls the handler that `shell.on` has set in a world apart, and returns its answer. `element` is the browser's
   * number of an element in that frame; the handler gets the element itself as its second argument.
   */
  tell(
    world: string,
    name: string,
    value?: unknown,
    frame?: Frame,
    options?: { userGesture?: boolean; element?: number },
  ): Promise<unknown>;
  /** Calls a handler as `tell` does, but one that returns elements. Returns the browser's number of each. */
  findElements(world: string, name: string, frame: Frame): Promise<number[]>;
  /** Sets a script for all later documents. */
  setScript(key: string, script: PageScript): void;
  readonly zoom: number;
  /** Sets the zoom of all pages in this partition. It also holds for the partition's next start. */
  setZoom(factor: number): Promise<void>;
  /** Sets the page's size. `scale` is the number of device pixels for a CSS pixel; the display's own when absent. */
  setSize(width: number, height: number, scale?: number): Promise<void>;
  /**
   * Sets whether a person or the agent uses the page. A page in use is drawn and gets keys as if it were in front. The
   * browser takes a page and those that it has opened for tabs of one window, and neglects all but the one in front.
   */
  setInUse(isInUse: boolean): void;
  /**
   * Starts a screencast, or changes the kind of a running one. Exact pictures have every pixel of the display, quick
   * ones one for each CSS pixel at most.
   */
  startScreencast(kind: "exact" | "quick"): Promise<void>;
  stopScreencast(): Promise<void>;
  /** Returns the bytes of something that the page has loaded, such as an image. */
  resource(url: string): Promise<Buffer>;
  /** Sends a command of the DevTools protocol, for what this interface lacks. */
  send(method: string, params?: Record<string, unknown>): Promise<Record<string, unknown>>;
  /** Sends such a command to the process in which a frame runs. */
  sendInFrame(
    frame: Frame,
    method: string,
    params?: Record<string, unknown>,
  ): Promise<Record<string, unknown>>;
  bringToFront(): Promise<void>;
  close(): Promise<void>;
}
