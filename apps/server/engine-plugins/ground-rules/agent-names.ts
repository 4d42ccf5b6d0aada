// One agent's file in a folder, called "constructor.md" or with "name: 5" at its head, would keep all others from
// working there.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { reservedEntries } from "../../engine/configuration/reserved-names.ts";

/** Wherever they come from: this is the merged configuration. */
export function keepNamesUsable(config: JsonRecord): void {
  for (const way of reservedEntries(config)) {
    const holder = way.slice(0, -1).reduce((outer, key) => ensurePlainObject(outer[key]), config);
    delete holder[way.at(-1) ?? ""];
  }
  for (const [name, agent] of Object.entries(ensurePlainObject(config.agent))) {
    if (isRecord(agent) && agent.name !== undefined && typeof agent.name !== "string") agent.name = name;
  }
}
