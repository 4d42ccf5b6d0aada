// Adds the file's name to the engine's error for a tool whose code can't be read. Each turn ends with this error, which
// otherwise only quotes the mistake, such as the marks of a merge.
import { asText, ensurePlainObject } from "@tidewell/base/values.ts";

/** The runtime's class for such mistakes. It alone can change the name that the engine puts before the message. */
const CLASS = "BuildMessage";

export function nameBrokenFiles(): void {
  const mistake: unknown = Reflect.get(globalThis, CLASS);
  if (typeof mistake !== "function") return;
  Object.defineProperty(mistake.prototype, "name", {
    configurable: true,
    get(this: unknown) {
      const { file, line } = ensurePlainObject(ensurePlainObject(this).position);
      // The runtime gives each byte of the path as a letter.
      return file ? `${CLASS} at ${Buffer.from(asText(file), "latin1")}:${line}` : CLASS;
    },
  });
}
