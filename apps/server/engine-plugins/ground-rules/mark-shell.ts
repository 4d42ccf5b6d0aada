// Keeps the engine from running the !`…` marks in a command's finished text, which anybody may have written. No hook
// can prevent that, but the engine runs them by the shell of its settings. The shell made here passes the agent's
// commands on to the real shell, and prints each mark unchanged.
import {
  accessSync,
  constants,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, delimiter, dirname, isAbsolute, join } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";

/** Names the real shell. A hook sets this variable for the agent's commands and for terminals, but not for marks. */
const VARIABLE = "TIDEWELL_SHELL";

/** Takes off the mark that `unusual-lines.ts` has set, so that the line runs as the agent has written it. */
const PROGRAM = `#!/bin/sh
if [ -n "$${VARIABLE}" ]; then
  case $2 in _=tidewell-*) set -- "$1" "\${2#* :;}" ;; esac
  shell=$${VARIABLE}
  unset ${VARIABLE}
  exec "$shell" "$@"
fi
printf '!\`%s\`' "$2"
`;

/** Programs that end at once without a word. They are the login shells of accounts that nobody is to log in to. */
const NO_SHELLS = ["nologin", "false", "true"];

const NO_PLACE =
  "No command can run: neither the home folder nor a temporary one allows programs. " +
  "Start the app with TMPDIR naming a folder that does.";

/** This process's own folder for the program, if no program may run beside the settings, as in some homes. */
let spareFolder: string | undefined;

/** Tells why the agent can run no command, or returns undefined if it can. `settings` is the engine's settings file. */
export function whyNoCommandRuns(settings: string): string | undefined {
  const program = placeProgram(settings, "sh");
  // Remove the spare folder: this process is the server's, and each engine makes a folder of its own.
  if (spareFolder) rmSync(spareFolder, { recursive: true });
  spareFolder = undefined;
  return program ? undefined : NO_PLACE;
}

/** The shell for one folder's settings. */
export class MarkShell {
  /** The path of the real shell. */
  path = "/bin/sh";
  #refusal: string | undefined;

  environment(): JsonRecord {
    return { [VARIABLE]: this.path };
  }

  configure(config: JsonRecord): void {
    // Remove the variable, which is inherited if this engine's server was started in a terminal of the app.
    delete process.env[VARIABLE];
    // The server always names this file. Without it, no server has started the engine.
    const { OPENCODE_CONFIG: settings } = process.env;
    if (!settings) return;
    const isOwn = (name: string) => [folderBeside(settings), spareFolder].includes(dirname(name));
    const wanted = [asText(config.shell), asText(process.env.SHELL), "bash", "sh"];
    const found = wanted
      .filter((name) => !isOwn(name) && !NO_SHELLS.includes(basename(name)))
      .map(findProgram);
    this.path = found.find((path) => path !== undefined) ?? this.path;
    // Keep the real shell's name, which the model is told. Without a place for this program, name it all the same: the
    // real shell would run the marks.
    const name = basename(this.path);
    const program = placeProgram(settings, name);
    this.#refusal = program ? undefined : NO_PLACE;
    config.shell = program ?? join(folderBeside(settings), name);
  }

  /** To be called before each command of the agent. */
  requirePlace(): void {
    if (this.#refusal) throw new Error(this.#refusal);
  }
}

function folderBeside(settings: string): string {
  return join(dirname(settings), "shells");
}

/** Writes the program to the first place where it can be started. Returns its path, or undefined if there is none. */
function placeProgram(settings: string, name: string): string | undefined {
  const program = placeIn(folderBeside(settings), name) ?? (spareFolder && placeIn(spareFolder, name));
  if (program) return program;
  const places = [tmpdir(), process.env.XDG_RUNTIME_DIR ?? "", "/dev/shm", "/var/tmp"];
  for (const place of places.filter(isAbsolute)) {
    try {
      const folder = mkdtempSync(join(place, "tidewell-shells-"));
      const spare = placeIn(folder, name);
      if (spare) {
        spareFolder = folder;
        return spare;
      }
      rmSync(folder, { recursive: true });
    } catch {
      // The place is missing or forbidden. Another one may do.
    }
  }
  return undefined;
}

/** Returns undefined if the folder is full or forbidden, or allows no programs. */
function placeIn(folder: string, name: string): string | undefined {
  try {
    const program = writeProgram(join(folder, name));
    return isExecutable(program) ? program : undefined;
  } catch {
    return undefined;
  }
}

function writeProgram(path: string): string {
  if (isExecutable(path) && readFileSync(path, "utf8") === PROGRAM) return path;
  // Replace the file in one step, as another engine may be starting it.
  const draft = `${path}.${process.pid}`;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(draft, PROGRAM, { mode: 0o700 });
  renameSync(draft, path);
  return path;
}

export function findProgram(name: string): string | undefined {
  if (name === "") return undefined;
  const folders = isAbsolute(name) ? ["/"] : (process.env.PATH ?? "").split(delimiter).filter(isAbsolute);
  return folders.map((folder) => join(folder, name)).find(isExecutable);
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
