// Keys, pointer and editing commands for a page, as if from its user.

import { sleep } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { EditCommand, KeyInput, MouseInput, PageInput, PagePoint } from "../page.ts";
import type { Session } from "./chromium.ts";

/** How long a person holds a button for a click. Sites ignore shorter ones where a press can also begin a drag. */
const HOLD_MS = 90;

/** Clicks wait for what `sizes` does, and the other way round: released elsewhere, a button isn't clicked. */
export function pageInput(session: Session, onPress: () => void, sizes = new KeyedChain()): PageInput {
  let pointer: PagePoint = { x: -1, y: -1 };
  let isClicking = false;
  const send = async (input: MouseInput) => {
    pointer = { x: input.x, y: input.y };
    if (input.type === "mousePressed") onPress();
    await session.send("Input.dispatchMouseEvent", input);
  };
  return {
    get pointer() {
      return pointer;
    },
    async mouse(input: MouseInput) {
      if (!isClicking) await send(input);
    },
    click: ({ x, y, modifiers = 0 }) =>
      sizes.run("", async () => {
        const at = { x, y, modifiers, button: "left", clickCount: 1 } as const;
        isClicking = true;
        try {
          await Promise.all([send({ type: "mouseMoved", x, y }), send({ type: "mousePressed", ...at })]);
          await sleep(HOLD_MS);
        } finally {
          isClicking = false;
          await send({ type: "mouseReleased", ...at });
        }
      }),
    async key(input: KeyInput) {
      if (input.type === "keyDown" || input.type === "rawKeyDown") onPress();
      await session.send("Input.dispatchKeyEvent", input);
    },
    async text(text: string) {
      await session.send("Input.insertText", { text });
    },
    async compose(text: string) {
      const end = text.length;
      await session.send("Input.imeSetComposition", { text, selectionStart: end, selectionEnd: end });
    },
    async edit(command: EditCommand) {
      // The browser takes editing commands only together with a key. This key does nothing by itself.
      await session.send("Input.dispatchKeyEvent", {
        type: "rawKeyDown",
        key: "Unidentified",
        commands: [command],
      });
      await session.send("Input.dispatchKeyEvent", { type: "keyUp", key: "Unidentified" });
    },
  };
}
