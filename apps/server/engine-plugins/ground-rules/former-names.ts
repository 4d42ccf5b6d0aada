// Repeats rules for the organisation's direct connections, which once had longer names, under the present names. So the
// person's decisions about their tools stay valid. The former names stay, too: after an update, the engine has them
// until the cloud has answered.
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
      if (isRecord(rules)) holder[key] = withPresentNames(rules);
    }
  }
}

/** Keeps the order of the rules, as the last one that fits wins. A rule for the present name itself stays as it is. */
function withPresentNames(rules: JsonRecord): JsonRecord {
  return Object.fromEntries(
    Object.entries(rules).flatMap(([name, rule]) => {
      const present = presentName(name, rule);
      return (Object.hasOwn(rules, present) ? [name] : [name, present]).map((one) => [one, rule]);
    }),
  );
}

function presentName(name: string, rule: unknown): string {
  const present = name.replace(WHOLE, "$1$2");
  const isGrant = rule === "allow" || rule === true;
  // Don't shorten a cut pattern that grants something: the shorter one may fit further connections.
  return present === name && !isGrant ? name.replace(CUT, "$1") : present;
}
