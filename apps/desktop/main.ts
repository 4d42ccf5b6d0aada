// The desktop app's program. Its profile is settled first: what loads after it reads folders from the environment.
import "./app/blank-slate-profile.ts";

const { beginApp } = await import("./begin.ts");
const beginning = await beginApp();
if (beginning) {
  const { runDesktop } = await import("./run-desktop.ts");
  await runDesktop(beginning);
}
