// The first generation's configuration: layers of files, and the permission rules, agents, providers and MCP
// entries that an instance takes from them when it is built.
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import { pathToFileURL } from "node:url";
import { getNodeValue, parseTree, printParseErrorCode } from "jsonc-parser";
import { HttpError } from "../http.mjs";

const JOINED_LISTS = ["plugin", "disabled_providers"];
export const DEV_PROVIDER = { dev: { name: "Development engine", models: { echo: { name: "Echo" } } } };
const DEFAULTS = {
  permission: {
    "*": "allow",
    edit: "ask",
    bash: "ask",
    external_directory: "ask",
    doom_loop: "ask",
    read: { "*.env": "ask" },
  },
};
const BUILT_IN_AGENTS = {
  build: { mode: "primary" },
  plan: { mode: "primary", permission: { edit: "deny" } },
};

/** What one instance knows, read once from the files of `directory` and the environment. */
export function readProfile(directory, env, store) {
  const ownFiles = [configFileIn(globalFolder(env)), env.OPENCODE_CONFIG].filter(isFile).map(readConfigFile);
  const workspaceFile = [configFileIn(directory)].filter(isFile).map(readConfigFile);
  const layers = [DEFAULTS, ...ownFiles, ...workspaceFile];
  const config = layers.reduce(merge, Object.create(null));
  const agents = readAgents(layers, config);
  const providers = readProviders(config);
  const credentials = new Set(store.recordNames("auth"));
  return {
    config: config.plugin ? { ...config, plugin: asList(config.plugin).map(pluginUrl) } : config,
    agents,
    providers,
    mcp: asRecord(config.mcp),
    // Never those of a workspace's own file: trying a folder out is no consent to run its code.
    plugins: ownFiles.flatMap((layer) => asList(layer.plugin).map(pluginUrl)).filter(isFileUrl),
    runPermission: "bash",
    defaultAgent: config.default_agent ?? "build",
    rules: (name) => (agents.find((agent) => agent.name === name) ?? agents[0]).permission,
    hasCredential: (providerID) => credentials.has(providerID),
    hasModel: ({ providerID, modelID }) =>
      providers.some(({ id, models }) => id === providerID && Object.hasOwn(models, modelID)),
  };
}

/** The action of the last rule that fits; "ask" when none does. */
export function decide(rules, permission, pattern) {
  const rule = rules.findLast((rule) => fits(rule.permission, permission) && fits(rule.pattern, pattern));
  return rule?.action ?? "ask";
}

/** "*" is any run of characters, "?" one; a final " *" may be missing altogether. */
function fits(pattern, text) {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, "\\$&")
    .replaceAll("*", ".*")
    .replaceAll("?", ".")
    .replace(/ \.\*$/, "( .*)?");
  return new RegExp(`^${source}$`, "s").test(text);
}

const globalFolder = (env) =>
  env.OPENCODE_CONFIG_DIR || join(env.XDG_CONFIG_HOME || join(homedir(), ".config"), "opencode");

const isFile = (path) => Boolean(path) && existsSync(path);

const configFileIn = (folder) =>
  ["opencode.jsonc", "opencode.json"].map((name) => join(folder, name)).find((path) => existsSync(path));

export function readConfigFile(path) {
  const errors = [];
  const tree = parseTree(readFileSync(path, "utf8").replace(/^\uFEFF/, ""), errors, {
    allowTrailingComma: true,
  });
  if (errors.length > 0) {
    throw new HttpError(
      500,
      `${path} does not parse: ${printParseErrorCode(errors[0].error)} at ${errors[0].offset}`,
    );
  }
  if (tree?.type !== "object") throw new HttpError(500, `${path} does not parse: it must hold an object`);
  return getNodeValue(tree);
}

function merge(base, layer) {
  const merged = Object.assign(Object.create(null), base);
  for (const [key, value] of Object.entries(layer)) {
    if (isRecord(value) && isRecord(merged[key])) merged[key] = merge(merged[key], value);
    else if (JOINED_LISTS.includes(key) && Array.isArray(value))
      merged[key] = unique([...asList(merged[key]), ...value]);
    else merged[key] = value;
  }
  return merged;
}

/** Rules come from each layer by itself: order decides, and a merged object would have lost it. */
function readAgents(layers, config) {
  const shared = layers.flatMap((layer) => flatten(layer.permission));
  const names = new Set([...Object.keys(BUILT_IN_AGENTS), ...Object.keys(asRecord(config.agent))]);
  return [...names].map((name) => {
    const builtIn = Object.hasOwn(BUILT_IN_AGENTS, name) ? BUILT_IN_AGENTS[name] : { mode: "all" };
    const { mode = builtIn.mode, hidden, prompt, options = {} } = asRecord(asRecord(config.agent)[name]);
    const own = layers.flatMap((layer) => flatten(asRecord(asRecord(layer.agent)[name]).permission));
    return {
      name,
      mode,
      hidden,
      prompt,
      options,
      permission: [...shared, ...flatten(builtIn.permission), ...own],
    };
  });
}

function flatten(permission) {
  if (typeof permission === "string") return [{ permission: "*", pattern: "*", action: permission }];
  return Object.entries(asRecord(permission)).flatMap(([name, value]) =>
    typeof value === "string"
      ? [{ permission: name, pattern: "*", action: value }]
      : Object.entries(asRecord(value)).map(([pattern, action]) => ({ permission: name, pattern, action })),
  );
}

function readProviders(config) {
  const disabled = asList(config.disabled_providers);
  const configured = Object.entries(asRecord(config.provider)).filter(([id]) => !disabled.includes(id));
  return [...Object.entries(DEV_PROVIDER), ...configured].map(([id, provider]) => ({
    id,
    name: asRecord(provider).name ?? id,
    models: mapRecord(asRecord(provider).models, (model, modelId) => ({
      id: modelId,
      name: asRecord(model).name ?? modelId,
      capabilities: {
        toolcall: asRecord(model).tool_call ?? true,
        input: { image: asRecord(asRecord(model).modalities).input?.includes("image") ?? true },
      },
    })),
  }));
}

const pluginUrl = (plugin) =>
  typeof plugin === "string" && isAbsolute(plugin) ? pathToFileURL(plugin).href : plugin;

const isFileUrl = (plugin) => typeof plugin === "string" && plugin.startsWith("file:");

/** Without a prototype, so that a key such as "__proto__" is a key like any other. */
export function mapRecord(record, change) {
  const result = Object.create(null);
  for (const [key, value] of Object.entries(asRecord(record))) result[key] = change(value, key);
  return result;
}

const isRecord = (value) => typeof value === "object" && value !== null && !Array.isArray(value);
export const asRecord = (value) => (isRecord(value) ? value : Object.create(null));
const asList = (value) => (Array.isArray(value) ? value : []);
const unique = (values) => [...new Map(values.map((value) => [JSON.stringify(value), value])).values()];
