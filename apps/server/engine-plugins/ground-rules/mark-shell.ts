// The engine runs each !`…` that it finds in a command's finished text, whoever has written it, and no hook can prevent
// that. But it asks the shell of its settings. The one that it gets here passes the agent's commands on to the real
// shell, and gives every !`…` back as it was.
import { accessSync, constants, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { basename, delimiter, dirname, isAbsolute, join } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";

/** Set by a hook that the engine calls for the agent's commands and for terminals, and not for the marks. */
const VARIABLE = "TIDEWELL_SHELL";

const PROGRAM = `#!/bin/sh
if [ -n "$${VARIABLE}" ]; then
  shell=$${VARIABLE}
  unset ${VARIABLE}
  exec "$shell" "$@"
fi
printf '!\`%s\`' "$2"
`;

/** The shell of one folder's settings. */
export class MarkShell {
  /** The real one. */
  path = "/bin/sh";

  environment(): JsonRecord {
    return { [VARIABLE]: this.path };
  }

  configure(config: JsonRecord): void {
    // It stays from a terminal in which this engine's server was started.
    delete process.env[VARIABLE];
    // Without such a file there is no server that could have named this plugin.
    const { OPENCODE_CONFIG: settings } = process.env;
    if (!settings) return;
    const folder = join(dirname(settings), "shells");
    const wanted = [asText(config.shell), asText(process.env.SHELL), "bash", "sh"];
    const found = wanted.filter((name) => dirname(name) !== folder).map(findProgram);
    this.path = found.find((path) => path !== undefined) ?? this.path;
    // The model is told the shell's name.
    config.shell = writeProgram(join(folder, basename(this.path)));
  }
}

function writeProgram(path: string): string {
  if (isExecutable(path) && readFileSync(path, "utf8") === PROGRAM) return path;
  // Another engine may be starting the old one this moment.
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
