// Starts the desktop app with an engine, and in development also small sites to try its browser with. Arguments behind
// "--" are passed to the app.
import { fork } from "node:child_process";
import { fileURLToPath } from "node:url";
import { ensureChromium, nameMissingPrograms } from "./chromium.mjs";
import { endWithNpm } from "./end-with-npm.mjs";
import { prepareEngine } from "./engine.mjs";
import { leaveNpm } from "./leave-npm.mjs";
import { setUp } from "./setup.mjs";

await setUp();
leaveNpm();
if (ensureChromium()) {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY)
    console.error("There is no display (DISPLAY is not set): the app runs, but its window cannot be seen.");
  else nameMissingPrograms();
  prepareEngine();
  if (process.env.TIDEWELL_DEV_MODE === "1") {
    // Run the sites in a process of their own, as the browser can't reach ports of this one.
    const sites = fileURLToPath(new URL("../tools/dev-sites/main.mjs", import.meta.url));
    fork(sites, { stdio: "inherit" }).unref();
  }
  endWithNpm();
  await import(String(new URL("../dist/tidewell-desktop.js", import.meta.url)));
} else process.exitCode = 1;
