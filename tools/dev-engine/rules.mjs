// Permission rules and the agents that have them. The last matching rule wins.
import { asRecord } from "./records.mjs";

const DEFAULTS = {
  "*": "allow",
  doom_loop: "ask",
  external_directory: "ask",
  question: "deny",
  read: { "*": "allow", "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" },
};
const BUILT_IN_AGENTS = {
  build: { question: "allow" },
  plan: { question: "allow", edit: "deny" },
};

/**
 * Returns the agents. Their rules come from the merged configuration, in which a key keeps its place from the first
 * layer.
 */
export function readAgents(config) {
  const configured = asRecord(config.agent);
  return [...new Set([...Object.keys(BUILT_IN_AGENTS), ...Object.keys(configured)])].map((name) => {
    const native = Object.hasOwn(BUILT_IN_AGENTS, name);
    const own = asRecord(configured[name]);
    const { mode = native ? "primary" : "all", hidden, prompt, options = {} } = own;
    const layers = [DEFAULTS, native && BUILT_IN_AGENTS[name], config.permission, own.permission];
    return { name, mode, native, hidden, prompt, options, permission: layers.flatMap(flatten) };
  });
}

export function flatten(permission) {
  if (typeof permission === "string") return [{ permission: "*", pattern: "*", action: permission }];
  return Object.entries(asRecord(permission)).flatMap(([name, value]) =>
    typeof value === "string"
      ? [{ permission: name, pattern: "*", action: value }]
      : Object.entries(asRecord(value)).map(([pattern, action]) => ({ permission: name, pattern, action })),
  );
}

export function decide(rules, permission, pattern) {
  const rule = rules.findLast((rule) => fits(rule.permission, permission) && fits(rule.pattern, pattern));
  return rule?.action ?? "ask";
}

/** Whether a tool is denied as a whole. The model doesn't get such a tool. */
export function isWithheld(rules, permission) {
  const rule = rules.findLast((rule) => fits(rule.permission, permission));
  return rule?.pattern === "*" && rule.action === "deny";
}

/** Matches "*" with any run of characters, and "?" with a single one. A final " *" may be missing. */
function fits(pattern, text) {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, "\\$&")
    .replaceAll("*", ".*")
    .replaceAll("?", ".")
    .replace(/ \.\*$/, "( .*)?");
  return new RegExp(`^${source}$`, "s").test(text);
}
