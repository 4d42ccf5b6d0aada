// The desktop app's program. Its profile is settled first, as later modules read folders from the environment.
import "./app/node-options.ts";
import "./app/blank-slate-profile.ts";
// Import this before the rest of the app: if this version is broken, any later import could fail.
import { offerPreviousVersion } from "./updates/broken-version.ts";

const { beginApp } = await import("./begin.ts");
const beginning = await beginApp();
if (beginning) {
  try {
    const { runDesktop } = await import("./run-desktop.ts");
    await runDesktop(beginning);
  } catch (error) {
    await offerPreviousVersion(beginning.app, error);
  }
}
