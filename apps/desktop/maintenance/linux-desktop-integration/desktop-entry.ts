// The launcher files of Linux desktops: how they are written, and what they say.
import { resolve } from "node:path";
import { shellWord } from "@tidewell/base/shell-word.ts";
import type { Flavor } from "../../updates/index.ts";

export const DESKTOP_NAME = "com.marblefinch.tidewell";
export const DESKTOP_ID = `${DESKTOP_NAME}.desktop`;
export const SCHEME_MIME_TYPE = "x-scheme-handler/tidewell";
const OWNERSHIP_MARKER = "X-TideWell-Managed";
const MANAGED_VERSION_MARKER = "X-TideWell-Version";

export interface EntryFacts {
  appImagePath: string;
  appName: string;
  appVersion: string;
  distribution: Flavor;
}

export function buildTidewellDesktopEntry(facts: EntryFacts): string {
  const name = cleanDesktopValue(facts.appName);
  const version = cleanDesktopValue(facts.appVersion);
  const appImage = escaped(cleanDesktopValue(facts.appImagePath));
  const values = {
    Type: "Application",
    Version: "1.0",
    Name: name,
    Comment: "Run agents, skills, and MCP with Velmora",
    Exec: `${escaped(quoteDesktopExec(facts.appImagePath))} %U`,
    TryExec: appImage,
    Icon: DESKTOP_NAME,
    StartupWMClass: DESKTOP_NAME,
    Terminal: "false",
    Categories: "Development;Utility;",
    MimeType: `${SCHEME_MIME_TYPE};`,
    "X-AppImage-Name": name,
    "X-AppImage-Version": version,
    [OWNERSHIP_MARKER]: "true",
    [MANAGED_VERSION_MARKER]: version,
    "X-TideWell-Distribution": facts.distribution,
    "X-TideWell-AppImage": appImage,
  };
  const lines = Object.entries(values).map(([key, value]) => `${key}=${value}\n`);
  return `[Desktop Entry]\n${lines.join("")}`;
}

/** Quotes one argument for the command line of an entry. */
export function quoteDesktopExec(value: string): string {
  return `"${cleanDesktopValue(value)
    .replaceAll("%", "%%")
    .replace(/[\\`"$]/g, "\\$&")}"`;
}

/** Adds the entry file's own escapes to those of the command line. Desktops ignore an entry with unknown escapes. */
function escaped(value: string): string {
  return value.replaceAll("\\", "\\\\");
}

function unescaped(value: string): string {
  return value.replaceAll("\\\\", "\\");
}

function cleanDesktopValue(value: string): string {
  return value.replace(/[\0\r\n]/g, " ").trim();
}

export class DesktopEntry {
  readonly #values = new Map<string, string>();

  constructor(text: string) {
    for (const { group, key, value } of entryLines(text)) {
      if (group === "Desktop Entry") this.#values.set(key, value);
    }
  }

  /** True if this app has written the entry. */
  get isManaged(): boolean {
    return this.#values.get(OWNERSHIP_MARKER) === "true";
  }

  get version(): string | undefined {
    return this.#values.get(MANAGED_VERSION_MARKER);
  }

  get acceptsUrl(): boolean {
    return /%[uU](\s|$)/.test(this.#values.get("Exec") ?? "");
  }

  get handlesProtocol(): boolean {
    const types = this.#values.get("MimeType")?.split(";") ?? [];
    return types.some((type) => type.trim() === SCHEME_MIME_TYPE);
  }

  starts(appImage: string): boolean {
    const [program = "", command = ""] = ["TryExec", "Exec"].map((key) => this.#values.get(key) ?? "");
    const isProgram = (value: string) => value !== "" && resolve(unquoteDesktopValue(value)) === appImage;
    const forms = [appImage, quoteDesktopExec(appImage), shellWord(appImage)];
    // Compare both forms: other tools leave the file's escapes out.
    return (
      [program, unescaped(program)].some(isProgram) ||
      [command, unescaped(command)].some((text) => forms.some((form) => text.includes(form)))
    );
  }
}

/** Reads the lines of an entry, or of a list of handlers, which has the same form. */
export function* entryLines(text: string): Iterable<{ group: string; key: string; value: string }> {
  let group = "";
  for (const line of text.split("\n").map((part) => part.trim())) {
    const equals = line.indexOf("=");
    if (line.startsWith("[") && line.endsWith("]")) group = line.slice(1, -1);
    else if (!line.startsWith("#") && equals > 0) {
      yield { group, key: line.slice(0, equals).trim(), value: line.slice(equals + 1).trim() };
    }
  }
}

function unquoteDesktopValue(value: string): string {
  const [, quote, inner = ""] = /^(["'])(.*)\1$/.exec(value) ?? [];
  if (!quote) return value;
  return quote === '"' ? inner.replace(/\\([\\`"$])/g, "$1") : inner;
}
