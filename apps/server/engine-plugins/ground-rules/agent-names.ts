// Removes unusable names of agents. A single file called "constructor.md", or with "name: 5" at its head, would keep
// all other agents from working in its folder.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { reservedEntries } from "../../engine/configuration/reserved-names.ts";

/** Repairs the merged configuration, and so the agents from every source. */
export function keepNamesUsable(config: JsonRecord): void {
  for (const way of reservedEntries(config)) {
    const holder = way.slice(0, -1).reduce((outer, key) => ensurePlainObject(outer[key]), config);
    delete holder[way.at(-1) ?? ""];
  }
  for (const [name, agent] of Object.entries(ensurePlainObject(config.agent))) {
    if (isRecord(agent) && agent.name !== undefined && typeof agent.name !== "string") agent.name = name;
  }
}
