// Asks whether the person wants a launcher, at each start until they have decided.
import type { Desk } from "../../shell/index.ts";

const BUTTONS = ["Not now", "Integrate", "Don’t ask again for this AppImage"];
const ANSWERS = ["no", "yes", "never"] as const;

export async function askForIntegration(
  desk: Pick<Desk, "messageBox">,
  appImage: string,
): Promise<"no" | "yes" | "never" | undefined> {
  const answer = await desk.messageBox({
    type: "question",
    title: "Add Velmora to your applications?",
    message: "Add Velmora to your application launcher and register browser sign-in callbacks?",
    detail:
      `The launcher will use this AppImage in its current location:\n${appImage}\n\n` +
      "If you move or update it later, Velmora repairs the launcher automatically. You can change or remove this in " +
      "Settings → Preferences → AppImage desktop integration.",
    buttons: BUTTONS,
    defaultId: 1,
    cancelId: 0,
  });
  return ANSWERS[answer];
}

export async function tellFailure(desk: Pick<Desk, "messageBox">, reason: string): Promise<void> {
  await desk.messageBox({
    type: "warning",
    title: "Desktop integration failed",
    message: "Velmora could not complete desktop integration.",
    detail: reason || "Unknown error",
    buttons: ["OK"],
  });
}
