// The commands that the app's page may ask for by name. Each part of the app brings its own; `composition.ts` joins
// them, and the checker holds the whole against `DesktopCommandMap`.
import type { DesktopCommand, DesktopCommandMap } from "@tidewell/types";
import type { Sender } from "../shell/index.ts";

type Answer<Name extends DesktopCommand> = ReturnType<DesktopCommandMap[Name]>;

/** Handlers get the arguments unchecked, as the page gave them. */
export type CommandHandlers<Name extends DesktopCommand> = {
  readonly [N in Name]: (sender: Sender, ...args: unknown[]) => Answer<N> | Promise<Answer<N>>;
};

export type DesktopCommandHandlers = CommandHandlers<DesktopCommand>;

/** Reads a path, an id or a name from a command's argument. */
export function textOf(value: unknown): string {
  return String(value ?? "").trim();
}
