// Small programs of Linux desktops without which the app works, but lacks something. The person hears of each once.
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import { type Desk, debianPackageOf, hasTool } from "../shell/index.ts";

const LOSSES = {
  zenity: "Folders can't be chosen in a dialog, and websites get no files.",
  "notify-send": "The app can't tell you that the agent waits for an answer while you do something else.",
  "secret-tool": "Sign-ins last only until the app ends.",
};
const MAX_BYTES = 64 * 1024;

export async function tellOfMissingPrograms(
  desk: Pick<Desk, "messageBox">,
  filePath: string,
  isThere = hasTool,
): Promise<void> {
  const text = await readBoundedRegularTextFile(filePath, { maxBytes: MAX_BYTES }).catch(() => "");
  const told = textsIn(parseJsonOrNothing(text));
  const missing: [string, string][] = [];
  for (const [name, loss] of Object.entries(LOSSES))
    if (!told.includes(name) && !(await isThere(name))) missing.push([name, loss]);
  if (missing.length === 0) return;
  const names = missing.map(([name]) => name);
  // Written before the question: a box that nobody answers must not come again at each start.
  await writeFileAtomic(filePath, jsonFileText([...told, ...names]), { mode: 0o600 });
  await desk.messageBox({
    type: "info",
    message: "The app works, but this computer lacks a few small programs",
    detail: [
      ...missing.map(([name, loss]) => `${loss} (${name})`),
      `You can go on without them. On Debian, this command installs them:\nsudo apt-get install ${names.map(debianPackageOf).join(" ")}`,
    ].join("\n\n"),
    buttons: ["OK"],
  });
}
