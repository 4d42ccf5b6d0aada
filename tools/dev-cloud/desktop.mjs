// Gives the runner's credential to the desktop apps on this computer, or takes it back, through the interface that they
// offer to other programs.
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

export async function signDesktopIn(cloud) {
  const response = await fetch(`${cloud}/handover`).catch(() => undefined);
  if (!response?.ok) throw new Error(`${cloud} cannot be reached`);
  const { runner } = JSON.parse(await response.text());
  await tellDesktops({ id: "automations.connect", args: runner });
}

export async function signDesktopOut() {
  await tellDesktops({ id: "automations.disconnect" });
}

async function tellDesktops(command) {
  const told = await Promise.all(profiles().map((folder) => tellDesktop(folder, command)));
  if (!told.includes(true)) throw new Error("No desktop app runs. For a server, name its address.");
}

/** Sends a command to the app with this profile. Returns false if none runs: its file with the address may be old. */
async function tellDesktop(folder, command) {
  const address = readAddress(join(folder, "tidewell-ui-control.json"));
  const response =
    address &&
    (await fetch(`${address.baseUrl}/command`, {
      method: "POST",
      headers: { authorization: `Bearer ${address.token}`, "content-type": "application/json" },
      body: JSON.stringify(command),
    }).catch(() => undefined));
  if (!response) return false;
  const { ok, error } = JSON.parse(await response.text());
  if (!ok) process.exitCode = 1;
  console.log(`${ok ? "done" : "failed"}: ${command.id} in ${folder}${ok ? "" : `: ${error}`}`);
  return true;
}

function readAddress(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return undefined;
  }
}

function profiles() {
  const { TIDEWELL_DESKTOP_USERDATA: own, XDG_CONFIG_HOME, APPDATA } = process.env;
  if (own) return [own];
  const folders = {
    darwin: join(homedir(), "Library/Application Support"),
    win32: APPDATA || join(homedir(), "AppData/Roaming"),
  };
  const root = folders[process.platform] ?? (XDG_CONFIG_HOME || join(homedir(), ".config"));
  const names = (existsSync(root) ? readdirSync(root) : []).filter((name) =>
    name.startsWith("com.marblefinch.tidewell"),
  );
  return names.map((name) => join(root, name));
}
