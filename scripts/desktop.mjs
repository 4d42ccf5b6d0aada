// Starts the desktop app, with an engine. What stands behind "--" is the app's own.
import { ensureChromium } from "./chromium.mjs";
import { endWithNpm } from "./end-with-npm.mjs";
import { chooseEngines } from "./engine.mjs";
import { setUp } from "./setup.mjs";

await setUp();
if (ensureChromium()) {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY)
    console.error("There is no display (DISPLAY is not set): the app runs, but its window cannot be seen.");
  chooseEngines();
  endWithNpm();
  await import(String(new URL("../dist/tidewell-desktop.js", import.meta.url)));
} else process.exitCode = 1;
