// Keys, pointer and editing commands for a page, as if from its user.

import type { EditCommand, KeyInput, MouseInput, PageInput } from "../page.ts";
import type { Session } from "./chromium.ts";

export function pageInput(session: Session, onPress: () => void): PageInput {
  return {
    async mouse(input: MouseInput) {
      if (input.type === "mousePressed") onPress();
      await session.send("Input.dispatchMouseEvent", input);
    },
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
