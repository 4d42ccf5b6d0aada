// The organisation's direct connections once had longer names. What people have decided about their tools goes on to hold.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

/** The connection's own name, of which only the beginning is left, and the sign that tells it from others. */
const WHOLE = /^(tidewell-direct-[a-z\d-]{10})[a-z\d-]+(-[\da-f]{6})(?=$|[_*?])/;
/** A pattern that ends within the connection's own name. */
const CUT = /^(tidewell-direct-[a-z\d-]{10})[a-z\d-]+(?<!-[\da-f]{6})(?=[*?])/;

export function keepFormerNames(config: JsonRecord): void {
  const agents = Object.values(ensurePlainObject(config.agent)).filter(isRecord);
  for (const holder of [config, ...agents]) {
    for (const key of ["permission", "tools"]) {
      const rules = holder[key];
      // In their order: the last one that fits wins.
      if (isRecord(rules)) holder[key] = Object.fromEntries(Object.entries(rules).map(renamed));
    }
  }
}

function renamed([name, rule]: [string, unknown]): [string, unknown] {
  const present = name.replace(WHOLE, "$1$2");
  const isGrant = rule === "allow" || rule === true;
  // What is left of a cut pattern may fit further connections: that must not allow more than before.
  return [present === name && !isGrant ? name.replace(CUT, "$1") : present, rule];
}
