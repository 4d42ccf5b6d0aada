// What the scripts of this folder find in their worlds, beside what every page has.

// biome-ignore-start lint/suspicious/noExplicitAny: either side of the channel takes whatever the other sends

/** Made by `world.js`. The members from `copy` on are added by the other scripts of a world, for each other. */
declare const shell: {
  listen(type: string, handler: (event: any) => void, options?: boolean | AddEventListenerOptions): void;
  send(name: string, value?: unknown): void;
  on(name: string, handler: (value: any, element?: any) => unknown): void;
  receive(name: string, value: unknown, element?: Element): unknown;
  /** The event that stands for a real one which a script has held back. */
  copy?: Event;
  /** Notes that something was entered in a field. */
  noteEntry?(field: Element, text?: string): void;
  pressedKeys?(event: Event): string;
  /** Made by `clipboard.js`. */
  clipboard?: any;
  isTab?(target: EventTarget): boolean;
  openMenu?(
    menu: { items: unknown[]; x: number; y: number; top?: number },
    ended: (id: string | null) => void,
    aside?: (step: number) => void,
  ): () => void;
  /** What the scripts of `tab-agent` use of each other. */
  agent?: any;
};

/** The way of `world.js` to the desktop process. */
declare function toShell(message: string): void;

/** What extensions get from the browser. */
declare const chrome: { webRequest: { onBeforeRequest: { addListener(...listener: unknown[]): void } } };

interface Element {
  /** Only some kinds of elements have it. */
  focus?(options?: FocusOptions): void;
}

interface Document {
  /** Made by `site-tools/runtime.js`. */
  modelContext?: any;
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
