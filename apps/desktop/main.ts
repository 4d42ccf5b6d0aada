// The desktop app's program. Its profile is settled first: what loads after it reads folders from the environment.
import "./app/blank-slate-profile.ts";
// At once: of a broken version nothing more may load later.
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
