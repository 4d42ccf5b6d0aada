// The app's entry in the Start Menu, which carries its name, icon and identity. There is never more than one.
import { execFile } from "node:child_process";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import {
  windowsBrandShortcutFileName,
  windowsInstalledExecutablePath,
  windowsProgramsPath,
} from "./brand-icon-windows.ts";
import type { ShortcutDetails, WindowsShell } from "./windows-shell.ts";

export interface ShortcutOptions {
  shell: Pick<WindowsShell, "writeShortcutLink" | "readShortcutLink">;
  userData: string;
  /** The name under which the installer has put the app there. */
  launchName: string;
  /** How the app is called now. */
  displayName(): string;
  program: { packaged: boolean; execPath: string; resourcesPath: string };
  runPowerShell?: (args: string[]) => Promise<unknown>;
}

const MAX_MARKER_BYTES = 64 * 1024;

export class WindowsShortcut {
  readonly #options: ShortcutOptions;
  readonly #programs: string;
  /** Names the shortcut written last. */
  readonly #marker: string;

  constructor(options: ShortcutOptions) {
    this.#options = options;
    this.#programs = windowsProgramsPath(options.userData);
    this.#marker = join(options.userData, "windows-brand-shortcut.txt");
  }

  /** The program that the shortcut starts. */
  executablePath(): string {
    return windowsInstalledExecutablePath({ ...this.#options.program, shortcutPath: this.#path() });
  }

  async register(appUserModelId: string, icon: string): Promise<void> {
    const { shell, displayName, launchName } = this.#options;
    const path = this.#path();
    const temporary = `${path}.${process.pid}.tmp.lnk`;
    await mkdir(this.#programs, { recursive: true });
    // Always new: Explorer keeps what it knows of a path that is written over.
    await remove(path);
    await remove(temporary);
    const target = this.executablePath();
    const details: ShortcutDetails = {
      target,
      cwd: target.replace(/[\\/][^\\/]*$/, ""),
      description: `${displayName()} organization desktop`,
      icon,
      iconIndex: 0,
      appUserModelId,
    };
    if (!shell.writeShortcutLink(temporary, "create", details)) {
      throw new Error(`Windows rejected the organization shortcut: ${path}`);
    }
    // Before the new one has its name: "Acme" and "ACME" are one file to Windows.
    await remove(await this.#readMarker());
    await remove(join(this.#programs, windowsBrandShortcutFileName(launchName)));
    await rename(temporary, path);
    if (shell.readShortcutLink(path).target !== target) await this.#repairTarget(path, details);
    await writeFile(this.#marker, path);
  }

  async remove(): Promise<void> {
    await remove(await this.#readMarker());
    await remove(this.#marker);
  }

  #path(): string {
    return join(this.#programs, windowsBrandShortcutFileName(this.#options.displayName()));
  }

  async #readMarker(): Promise<string> {
    const text = await readBoundedRegularTextFile(this.#marker, { maxBytes: MAX_MARKER_BYTES }).catch(
      () => "",
    );
    // Whatever has become of the file, nothing but a shortcut is ever removed for it.
    return text.trim().endsWith(".lnk") ? text.trim() : "";
  }

  /** The values travel as data: none of them can become part of the script. */
  async #repairTarget(path: string, details: ShortcutDetails): Promise<void> {
    const { runPowerShell = startPowerShell } = this.#options;
    const record = Buffer.from(JSON.stringify({ path, ...details })).toString("base64");
    const script = [
      `$record = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${record}')) | ConvertFrom-Json`,
      "$link = (New-Object -ComObject WScript.Shell).CreateShortcut($record.path)",
      "$link.TargetPath = $record.target",
      "$link.WorkingDirectory = $record.cwd",
      "$link.Description = $record.description",
      '$link.IconLocation = "$($record.icon),$($record.iconIndex)"',
      "$link.Save()",
    ].join("; ");
    await runPowerShell(["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", script]);
  }
}

function startPowerShell(args: string[]): Promise<unknown> {
  return promisify(execFile)("powershell.exe", args, { windowsHide: true });
}

async function remove(path: string): Promise<void> {
  if (path) await rm(path, { force: true });
}
