// Keeps the organisation's limits in force. The server's settings contain them, but the settings of folders and agents
// come later, and could allow everything again.
import { readFileSync } from "node:fs";
import { ensurePlainObject, isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

/** Tools that only the organisation limits in the server's settings. */
const LIMITED = ["bash", "webfetch", "websearch"];

export function keepOrganisationLimits(config: JsonRecord, server: JsonRecord = serverSettings()): void {
  const { enabled_providers: providers } = server;
  if (providers !== undefined) hold(config, "enabled_providers", () => providers);
  const permission = ensurePlainObject(server.permission);
  const limits = LIMITED.flatMap((tool) =>
    // Write the first letter as "?", which fits any character. A rule under the tool's own name would replace the
    // person's rules for it.
    Object.hasOwn(permission, tool) ? [[`?${tool.slice(1)}`, permission[tool]] as const] : [],
  );
  if (limits.length === 0) return;
  const limit = (holder: JsonRecord) =>
    hold(holder, "permission", (value) => {
      const rules: JsonRecord = isRecord(value) ? value : value === undefined ? {} : { "*": value };
      // Move the limits to the end, as the last rule that fits wins.
      for (const [name, rule] of limits) {
        delete rules[name];
        rules[name] = rule;
      }
      return rules;
    });
  limit(config);
  hold(config, "agent", (value) => {
    const agents = ensurePlainObject(value);
    for (const agent of Object.values(agents)) if (isRecord(agent)) limit(agent);
    return agents;
  });
}

/** Applies `held` whenever the engine reads the value, as later plugins may change it. */
function hold(holder: JsonRecord, key: string, held: (value: unknown) => unknown): void {
  let value = holder[key];
  Object.defineProperty(holder, key, {
    get() {
      value = held(value);
      return value;
    },
    set(next: unknown) {
      value = next;
    },
    enumerable: true,
    configurable: true,
  });
}

/** Returns the settings that this server has written for the engine. */
export function serverSettings(): JsonRecord {
  try {
    const text = readFileSync(process.env.OPENCODE_CONFIG ?? "", "utf8");
    return ensurePlainObject(parseJsonOrNothing(text));
  } catch {
    // Without this file, the engine has started without these settings, too.
    return {};
  }
}
