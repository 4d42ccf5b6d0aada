// Loads the terminal's own script, once.
import type { Emulator } from "./emulator.ts";

let loading: Promise<Emulator> | undefined;

export function loadEmulator(): Promise<Emulator> {
  // Calls made while the script loads, and later ones, share this promise. A failure clears it, so
  // the next call tries again instead of getting the old error.
  loading ??= load().catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

async function load(): Promise<Emulator> {
  const script = document.createElement("script");
  script.src = "terminal.js";
  const loaded = new Promise((resolve, reject) => {
    script.onload = resolve;
    script.onerror = reject;
  });
  document.head.append(script);
  // A load error is dropped here, and the check below throws in its place.
  await loaded.catch(() => {});
  script.remove();
  if (!window.__velmoraTerminal) throw new Error("The terminal's files are missing.");
  return window.__velmoraTerminal;
}
