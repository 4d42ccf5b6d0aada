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
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, delimiter, dirname, isAbsolute, join } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";

/** Names the real shell. A hook sets this variable for the agent's commands and for terminals, but not for marks. */
const VARIABLE = "TIDEWELL_SHELL";

const PROGRAM = `#!/bin/sh
if [ -n "$${VARIABLE}" ]; then
  shell=$${VARIABLE}
  unset ${VARIABLE}
  exec "$shell" "$@"
fi
printf '!\`%s\`' "$2"
`;

/** For this engine alone, made if no program may run beside the settings: some home folders allow none. */
let spareFolder: string | undefined;

/** The shell for one folder's settings. */
export class MarkShell {
  /** The path of the real shell. */
  path = "/bin/sh";

  environment(): JsonRecord {
    return { [VARIABLE]: this.path };
  }

  configure(config: JsonRecord): void {
    // Remove the variable, which is inherited if this engine's server was started in a terminal of the app.
    delete process.env[VARIABLE];
    // The server always names this file. Without it, no server has started the engine.
    const { OPENCODE_CONFIG: settings } = process.env;
    if (!settings) return;
    const folder = join(dirname(settings), "shells");
    const wanted = [asText(config.shell), asText(process.env.SHELL), "bash", "sh"];
    const found = wanted.filter((name) => ![folder, spareFolder].includes(dirname(name))).map(findProgram);
    this.path = found.find((path) => path !== undefined) ?? this.path;
    // Keep the real shell's name, which the model is told.
    const name = basename(this.path);
    const program = writeProgram(join(folder, name));
    config.shell = isExecutable(program) ? program : writeProgram(join(makeSpareFolder(), name));
  }
}

function makeSpareFolder(): string {
  spareFolder ??= mkdtempSync(join(tmpdir(), "tidewell-shells-"));
  return spareFolder;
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

function findProgram(name: string): string | undefined {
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
