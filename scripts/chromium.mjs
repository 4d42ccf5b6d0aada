// Finds or installs Chromium, which draws the desktop app's windows. The server doesn't need it.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { findOnPath } from "./engine.mjs";

/** Installs Chromium if that works without asking, else says what to install. Returns whether Chromium is there. */
export function ensureChromium() {
  if (isInstalled()) return true;
  const isDebian = existsSync("/etc/debian_version");
  if (isDebian && process.getuid?.() === 0) {
    console.error("Installing Chromium, which draws the windows of the desktop app…");
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
    for (const args of [["update"], ["install", "-y", "--no-install-recommends", "chromium"]]) {
      spawnSync("apt-get", ["-qq", ...args], { env, stdio: ["ignore", 2, 2] });
    }
    if (isInstalled()) return true;
  }
  const how = isDebian ? "sudo apt-get install chromium" : "the package that has the program `chromium`";
  console.error(`The desktop app and its tests need Chromium. Install it: ${how}`);
  return false;
}

/** Names missing tools. Without them the app runs, but has no dialogs, no notifications, and no place for sign-ins. */
export function nameMissingPrograms() {
  if (process.platform !== "linux") return;
  const packages = { zenity: "zenity", "notify-send": "libnotify-bin", "secret-tool": "libsecret-tools" };
  const missing = Object.keys(packages).filter((name) => !isInstalled(name));
  if (missing.length === 0) return;
  const isDebian = existsSync("/etc/debian_version");
  const how = `sudo apt-get install ${missing.map((name) => packages[name]).join(" ")}`;
  console.error(
    `For dialogs, notifications and stored sign-ins: ${isDebian ? how : `install ${missing.join(", ")}`}`,
  );
}

function isInstalled(name = "chromium") {
  return findOnPath(name) !== undefined;
}

if (process.argv[1] === fileURLToPath(import.meta.url) && !ensureChromium()) process.exitCode = 1;
