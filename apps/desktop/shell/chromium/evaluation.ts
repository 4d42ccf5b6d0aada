// What a script in a page answered.
import type { Commands, RemoteValue } from "./protocol.ts";

/** Its value as plain data, or its failure. */
export function plainValue(evaluation: Commands["Runtime.evaluate"][1]): unknown {
  const { result, exceptionDetails } = evaluation;
  if (!exceptionDetails) return result.value;
  throw new Error(messageOf(exceptionDetails.exception) ?? exceptionDetails.text);
}

/** An exception's description is its stack; a thrown text has only its value. */
function messageOf(exception: RemoteValue | undefined): string | undefined {
  if (typeof exception?.value === "string") return exception.value;
  return exception?.description?.split(/\n\s+at /)[0]?.replace(/^Error: /, "");
}
