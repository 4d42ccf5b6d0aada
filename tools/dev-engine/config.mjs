// The first generation's configuration: the layers of files, and what an instance makes of them when it is built.
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import { pathToFileURL } from "node:url";
import { getNodeValue, parseTree, printParseErrorCode } from "jsonc-parser";
import { readCommands } from "./commands.mjs";
import { EngineError } from "./errors.mjs";
import { asList, asRecord, isRecord, mapRecord } from "./records.mjs";
import { flatten, readAgents } from "./rules.mjs";

const FILE_NAMES = ["opencode.json", "opencode.jsonc"];
const ACTIONS = ["allow", "ask", "deny"];
export const DEV_PROVIDER = {
  dev: { name: "Development engine", models: { echo: { name: "Echo", modalities: { input: ["image"] } } } },
};

/**
 * Returns the function that reads a directory's configuration. The user's global files are read once, all others each
 * time.
 */
export function createConfigReader(env, store) {
  const globalFolder = join(env.XDG_CONFIG_HOME || join(homedir(), ".config"), "opencode");
  let global;
  return (directory) => {
    // Assigned only when every global file could be read. If one is invalid, the error leaves
    // `global` unset, and the next call reads them again.
    global ??= readFolder(globalFolder, ["config.json", ...FILE_NAMES]);
    // From here on, order is precedence, because `merge` lets later layers win: global files,
    // `OPENCODE_CONFIG`, the workspace, its `.opencode`, `OPENCODE_CONFIG_DIR`, and last the
    // inline content.
    const before = [...global, ...readFiles([env.OPENCODE_CONFIG])];
    const ofWorkspace = [...readFolder(directory), ...readFolder(join(directory, ".opencode"))];
    const after = [...readFolder(env.OPENCODE_CONFIG_DIR), JSON.parse(env.OPENCODE_CONFIG_CONTENT || "{}")];
    const keys = new Map(store.recordNames("auth").map((id) => [id, store.record("auth", id)?.key]));
    const folders = [globalFolder, join(directory, ".opencode")];
    // `merge` copies only the records that it combines, so a value found in one layer is still the
    // layer's own object. The instance hands `config` to plugins, which may change it. Without the
    // clone, such a change would stay in the cached global layers and reach other directories.
    return {
      config: structuredClone([...before, ...ofWorkspace, ...after]).reduce(merge, { plugin: [] }),
      // Unlike the real engine, this one runs no code that a workspace's own file names.
      plugins: [...before, ...after].reduce(merge, { plugin: [] }).plugin.filter(isFileUrl),
      interpret: (config) => interpret(config, { keys, env, directory, folders }),
    };
  };
}

function interpret(config, { keys, env, directory, folders }) {
  const agents = readAgents(config);
  const providers = readProviders(config, keys, env);
  return {
    config,
    agents,
    providers,
    commands: readCommands(config, directory, folders),
    runPermission: "bash",
    defaultAgent: config.default_agent ?? "build",
    defaultModel: config.model && parseModel(config.model),
    rules: (name) => agents.find((agent) => agent.name === name)?.permission,
    // Asks only whether a stored record exists. A key that comes from an environment variable does
    // not count here.
    hasCredential: (providerID) => keys.has(providerID),
    model: ({ providerID, modelID }) => providers.find(({ id }) => id === providerID)?.models[modelID],
  };
}

export function parseModel(text) {
  // Only the first slash separates: `a/b/c` gives provider `a` and model `b/c`. Without a slash
  // the model is empty.
  const [providerID, ...rest] = text.split("/");
  return { providerID, modelID: rest.join("/") };
}

const readFolder = (folder, names = FILE_NAMES) =>
  folder ? readFiles(names.map((name) => join(folder, name))) : [];

/**
 * Missing files are skipped and the order is kept, so within one folder `opencode.jsonc` overrides
 * `opencode.json`.
 */
const readFiles = (paths) => paths.filter((path) => path && existsSync(path)).map(readLayer);

/** Reads one file. The real engine checks all values, this one only the actions of rules. */
function readLayer(path) {
  const layer = readConfigFile(path);
  const issues = flatten(layer.permission)
    .filter(({ action }) => !ACTIONS.includes(action))
    .map(({ permission, action }) => ({
      path: ["permission", permission],
      message: `Expected PermissionActionConfig, got ${JSON.stringify(action)}`,
    }));
  if (issues.length > 0) throw new EngineError(400, { name: "ConfigInvalidError", data: { path, issues } });
  // A bare `"ask"` becomes `{"*": "ask"}`, so that `merge` can combine it with another layer's
  // record of rules instead of one replacing the other.
  return typeof layer.permission === "string" ? { ...layer, permission: { "*": layer.permission } } : layer;
}

export function readConfigFile(path) {
  const errors = [];
  const text = readFileSync(path, "utf8").replace(/^\uFEFF/, "");
  // An empty file counts as an empty object. The parser collects errors in the list instead of
  // throwing, so the message below can name them all.
  const tree = parseTree(text || "{}", errors, { allowTrailingComma: true });
  // Valid JSON is not enough: a list or a number at the top also ends in the error, then with no
  // codes.
  if (errors.length === 0 && tree?.type === "object") return getNodeValue(tree);
  const codes = errors.map(({ error }) => printParseErrorCode(error)).join("\n");
  const message = `\n--- JSONC Input ---\n${text}\n--- Errors ---\n${codes}\n--- End ---`;
  throw new EngineError(400, { name: "ConfigJsonError", data: { path, message } });
}

function merge(base, layer) {
  // The copy leaves `base` unchanged. Having no prototype, it treats a key such as `__proto__` or
  // `constructor` as ordinary data.
  const merged = Object.assign(Object.create(null), base);
  for (const [key, value] of Object.entries(layer)) {
    // Records merge key by key, and other values are replaced, lists included. Only `plugin` lists
    // add up: `["a"]` and `["b"]` give `["a", "b"]`.
    if (isRecord(value) && isRecord(merged[key])) merged[key] = merge(merged[key], value);
    else if (key === "plugin")
      merged[key] = unique([...asList(merged[key]), ...asList(value).map(pluginUrl)]);
    else merged[key] = value;
  }
  return merged;
}

/** Returns the usable providers, each with its key as plain text. */
function readProviders(config, keys, env) {
  // A disabled provider stays out even if it is also enabled. Without a list of enabled ones, each
  // provider that isn't disabled passes.
  const isUsable = (id) =>
    !asList(config.disabled_providers).includes(id) && (config.enabled_providers?.includes(id) ?? true);
  const all = mapRecord(merge(DEV_PROVIDER, asRecord(config.provider)), asRecord);
  // A stored key comes before the environment, of which only the first listed variable is tried.
  // Providers without models are dropped at the end.
  return Object.entries(all)
    .filter(([id]) => isUsable(id))
    .map(([id, { name = id, env: variables = [], options = {}, models }]) => ({
      id,
      name,
      source: "config",
      env: variables,
      key: keys.get(id) ?? env[asList(variables)[0]],
      options,
      models: mapRecord(models, (model, modelID) => describeModel(asRecord(model), modelID, id)),
    }))
    .filter(({ models }) => Object.keys(models).length > 0);
}

function describeModel({ name, tool_call: toolcall = true, modalities, variants = {} }, id, providerID) {
  const takes = (kind) => asList(asRecord(modalities).input).includes(kind);
  const input = { text: true, image: takes("image"), pdf: takes("pdf") };
  return { id, providerID, name: name ?? id, capabilities: { toolcall, input }, status: "active", variants };
}

/**
 * Turns absolute paths into URLs, so that a path and its `file:` URL count as one plugin and both
 * pass `isFileUrl`.
 */
const pluginUrl = (plugin) =>
  typeof plugin === "string" && isAbsolute(plugin) ? pathToFileURL(plugin).href : plugin;

const isFileUrl = (plugin) => typeof plugin === "string" && plugin.startsWith("file:");

/**
 * Compares by JSON text, because two equal lists or records from different layers would be
 * different Map keys.
 */
const unique = (values) => [...new Map(values.map((value) => [JSON.stringify(value), value])).values()];
