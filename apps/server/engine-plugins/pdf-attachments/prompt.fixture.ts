// Calls the plugin as the engine does before each request to the model.
import type { startPlugin } from "../engine.fixture.ts";

export type Engine = Awaited<ReturnType<typeof startPlugin>>;

/** Returns what the model would get of a prompt with the PDF, after the given calls of the page tool. */
export async function promptWith(engine: Engine, pdf: Buffer, ...calls: object[]) {
  const url = `data:application/pdf;base64,${pdf.toString("base64")}`;
  const user = { info: { role: "user", sessionID: "ses_1" }, parts: [{ id: "p", type: "file", url }] };
  const answers = calls.map((input) => ({
    type: "tool",
    tool: "tidewell_pdf_pages",
    state: { status: "completed", input },
  }));
  const messages = [user, { info: { role: "assistant" }, parts: answers }];
  await engine.trigger("experimental.chat.messages.transform", {}, { messages });
  const shown = JSON.parse(JSON.stringify(messages[1]?.parts));
  return {
    parts: JSON.parse(JSON.stringify(user.parts)).map(
      ({ text, filename }: { text?: string; filename?: string }) => text ?? filename,
    ),
    attached: shown.map(({ state }: { state: { attachments: { filename: string }[] } }) =>
      state.attachments.map(({ filename }) => filename),
    ),
  };
}
