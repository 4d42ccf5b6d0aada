// Renames rules for the organisation's direct connections, which once had longer names. The person's decisions about
// their tools stay valid.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

/** Matches a whole former name. Its beginning and the digest at its end make up the present name. */
const WHOLE = /^(tidewell-direct-[a-z\d-]{5})[a-z\d-]+(-[\da-f]{6})(?=$|[_*?])/;
/** Matches a pattern that ends within a connection's former name. */
const CUT = /^(tidewell-direct-[a-z\d-]{5})[a-z\d-]+(?<!-[\da-f]{6})(?=[*?])/;

export function keepFormerNames(config: JsonRecord): void {
  const agents = Object.values(ensurePlainObject(config.agent)).filter(isRecord);
  for (const holder of [config, ...agents]) {
    for (const key of ["permission", "tools"]) {
      const rules = holder[key];
      // Keep the order of the rules: the last one that fits wins.
      if (isRecord(rules)) holder[key] = Object.fromEntries(Object.entries(rules).map(renamed));
    }
  }
}

function renamed([name, rule]: [string, unknown]): [string, unknown] {
  const present = name.replace(WHOLE, "$1$2");
  const isGrant = rule === "allow" || rule === true;
  // Don't shorten a cut pattern that grants something: the shorter one may fit further connections.
  return [present === name && !isGrant ? name.replace(CUT, "$1") : present, rule];
}
