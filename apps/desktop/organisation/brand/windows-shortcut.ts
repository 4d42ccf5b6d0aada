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
  /** Name under which the installer has put the app into the Start Menu. */
  launchName: string;
  /** Returns the app's present name. */
  displayName(): string;
  program: { packaged: boolean; execPath: string; resourcesPath: string };
  runPowerShell?: (args: string[]) => Promise<unknown>;
}

const MAX_MARKER_BYTES = 64 * 1024;

export class WindowsShortcut {
  readonly #options: ShortcutOptions;
  readonly #programs: string;
  /** File that names the shortcut written last. */
  readonly #marker: string;

  constructor(options: ShortcutOptions) {
    this.#options = options;
    this.#programs = windowsProgramsPath(options.userData);
    this.#marker = join(options.userData, "windows-brand-shortcut.txt");
  }

  /** Returns the program that the shortcut starts. */
  executablePath(): string {
    return windowsInstalledExecutablePath({ ...this.#options.program, shortcutPath: this.#path() });
  }

  async register(appUserModelId: string, icon: string): Promise<void> {
    const { shell, displayName, launchName } = this.#options;
    const path = this.#path();
    const temporary = `${path}.${process.pid}.tmp.lnk`;
    await mkdir(this.#programs, { recursive: true });
    // Remove the old shortcut instead of writing over it: Explorer would keep what it knows of the path.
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
    // Remove the old shortcut before the new one gets its name: "Acme" and "ACME" are the same file to Windows.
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
    // Return nothing but shortcuts: the path is removed, and something else may have changed this file.
    return text.trim().endsWith(".lnk") ? text.trim() : "";
  }

  /**
   * Sets the shortcut's target by a script. The values travel as data, so none of them can become part of the script.
   */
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
