// Makes this program the one that opens a link scheme, the way Linux desktops keep such choices.
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { writeFileAtomic } from "@tidewell/base/files.ts";

export interface LinkProgram {
  name: string;
  /** The program and its first arguments; the link comes after them. */
  command: string[];
  dataHome: string;
}

export async function registerLinkScheme(scheme: string, program: LinkProgram): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const file = `tidewell-${scheme}-links.desktop`;
  const entry = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${program.name.replace(/[\r\n]/g, " ")}`,
    `Exec=${program.command.map(quoted).join(" ")} %u`,
    "NoDisplay=true",
    `MimeType=x-scheme-handler/${scheme};`,
    "",
  ];
  try {
    await writeFileAtomic(join(program.dataHome, "applications", file), entry.join("\n"));
    await promisify(execFile)("xdg-mime", ["default", file, `x-scheme-handler/${scheme}`], {
      timeout: 10_000,
    });
    return true;
  } catch (error) {
    console.warn(`[shell] could not register the link scheme ${scheme}`, error);
    return false;
  }
}

/** Quotes an argument for the command line, then adds the escapes of the file around it. */
function quoted(argument: string): string {
  const inCommand = argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%");
  return `"${inCommand.replaceAll("\\", "\\\\")}"`;
}
