// Decides whether the organisation's policy refuses an action, and tells the person why.
import { posix } from "node:path";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesWildcard } from "@tidewell/base/wildcard.ts";
import type { DesktopConfig, DesktopExecutionPolicy } from "@tidewell/types";
import { isReading, type PolicyAction } from "./actions.ts";

/** The id of the engine's own provider. */
export const ENGINE_PROVIDER = "opencode";

/**
 * One reason to refuse. An action may appear in several rules, and an action without a rule, such
 * as "sync", is allowed.
 */
interface Rule {
  actions: PolicyAction[];
  /**
   * Gets called without its rule as "this", since policyDenial takes it out of the object. It must
   * therefore work from its two arguments alone.
   */
  refuses(policy: DesktopConfig, input: JsonRecord): boolean;
  message: string;
}

/** The rules. The first one that refuses gives the message. */
const RULES: Rule[] = [
  {
    actions: ["terminal"],
    refuses: limitsCommands,
    message: "Interactive terminals are blocked by your team's command policy.",
  },
  {
    actions: ["saved_command"],
    refuses: limitsCommands,
    message: "Saved commands are blocked by your team's command policy.",
  },
  {
    actions: ["shell"],
    // Stands before the rule for single commands, so a team without any commands reads this
    // message even if the command also matches a blocked pattern.
    refuses: ({ execution }) => execution?.commands === "deny",
    message: "Your organization has blocked OS commands for your team.",
  },
  {
    actions: ["shell"],
    refuses: isBlockedCommand,
    message: "This command is blocked by your team's policy.",
  },
  {
    actions: ["file_write"],
    // One protected path is enough to refuse the whole write, even if the other paths in it are
    // harmless.
    refuses: (policy, input) => protectsEngineConfig(policy) && writtenPaths(input).some(isEngineConfig),
    message: "Your organization manages this configuration. Change access in Orvik.",
  },
  {
    actions: ["engine_config"],
    refuses: protectsEngineConfig,
    message: "Your organization manages engine configuration. Change access in Orvik.",
  },
  {
    actions: ["browser_external"],
    // An empty list of origins also counts here, as only undefined means that sites aren't
    // limited.
    refuses: ({ execution, allowBuiltInExtensions }) =>
      execution?.browserOrigins !== undefined ||
      execution?.blockBrowserUploads === true ||
      allowBuiltInExtensions === false,
    message: "Open this site in the managed browser.",
  },
  {
    actions: ["webfetch", "websearch"],
    // Looks only at whether a list exists. Even an approved address is refused here, because
    // approved sites are meant to be opened in the browser.
    refuses: ({ execution }) => execution?.browserOrigins !== undefined,
    message: "Use TideWell's built-in browser to open approved websites.",
  },
  {
    actions: ["browser"],
    refuses: ({ allowBuiltInExtensions }) => allowBuiltInExtensions === false,
    message: "Built-in extensions are disabled by your organization.",
  },
  {
    actions: ["browser", "webfetch"],
    // With an empty list no site passes, while a policy without a list lets every address through
    // this rule.
    refuses: ({ execution }, { url }) =>
      execution?.browserOrigins !== undefined && !isApprovedSite(url, execution.browserOrigins),
    message: "This website is not approved by your organization.",
  },
  {
    actions: ["browser", "webfetch"],
    refuses: ({ execution }, input) => execution?.blockBrowserUploads === true && mayUpload(input),
    message: "Browser uploads are blocked by your team's policy.",
  },
  {
    actions: ["extensions"],
    refuses: ({ allowManageExtensions }) => allowManageExtensions === false,
    message: "Your organization has disabled local extension management.",
  },
  {
    actions: ["settings"],
    refuses: ({ allowControlSettings }) => allowControlSettings === false,
    message: "Your organization has disabled changing these settings.",
  },
  {
    actions: ["provider"],
    // The engine's own provider doesn't get this far, since policyDenial settles it before it
    // looks at the rules.
    refuses: ({ allowCustomProviders }) => allowCustomProviders === false,
    message: "Your organization only allows its assigned AI providers.",
  },
  {
    actions: ["workspace"],
    refuses: ({ allowMultipleWorkspaces }) => allowMultipleWorkspaces === false,
    message: "Your organization has restricted additional workspaces.",
  },
];

/** Returns the message of a refusal, or null when the action is allowed. */
export function policyDenial(policy: DesktopConfig, action: PolicyAction, input: JsonRecord): string | null {
  // The engine's own provider depends on allowZenModel alone. With allowCustomProviders set to
  // false, "opencode" is still allowed while a provider "x" is refused by the rules below. For the
  // action "model" there is no rule, so models of other providers give null here.
  if ((action === "model" || action === "provider") && input.providerID === ENGINE_PROVIDER) {
    return policy.allowZenModel === false ? "Your organization has disabled this AI provider." : null;
  }
  // The order of RULES decides which message the person sees. For a browser upload to an
  // unapproved site, the message about the site wins over the one about uploads.
  const rule = RULES.find(({ actions, refuses }) => actions.includes(action) && refuses(policy, input));
  return rule?.message ?? null;
}

/**
 * True if the policy limits commands, sites or uploads. An empty browserOrigins is a limit, as it
 * approves nothing, but an empty blockedCommands is none, as it blocks nothing.
 */
export function hasExecutionLimits(execution: DesktopExecutionPolicy | undefined): boolean {
  if (!execution) return false;
  const { browserOrigins, blockBrowserUploads } = execution;
  return limitsCommands({ execution }) || browserOrigins !== undefined || blockBrowserUploads === true;
}

/**
 * A single blocked pattern already counts. Terminals and saved commands are then refused entirely,
 * since their input isn't compared with the patterns.
 */
function limitsCommands({ execution }: DesktopConfig): boolean {
  return execution?.commands === "deny" || (execution?.blockedCommands ?? []).length > 0;
}

/**
 * Lowers the case on both sides, so "RM -r x" matches the pattern "rm *". A command that isn't
 * text is compared as an empty text instead of causing an error.
 */
function isBlockedCommand({ execution }: DesktopConfig, { command }: JsonRecord): boolean {
  const text = typeof command === "string" ? command.toLowerCase() : "";
  return (execution?.blockedCommands ?? []).some((pattern) => matchesWildcard(text, pattern.toLowerCase()));
}

/** Whether the engine's configuration is protected, as it could undo each of these limits. */
function protectsEngineConfig(policy: DesktopConfig): boolean {
  const { execution, allowCustomProviders, allowManageExtensions, allowControlSettings } = policy;
  // Only an explicit false protects the configuration. A control that is undefined or null leaves
  // it open.
  const controls = [allowCustomProviders, allowManageExtensions, allowControlSettings];
  return hasExecutionLimits(execution) || controls.includes(false);
}

/**
 * The "m" flag lets the marker match at the start of each line. A line such as "+*** Add File: a"
 * is added text and doesn't match. The "g" flag is required by matchAll, which would throw without
 * it.
 */
const PATCH_PATH = /^\*\*\* (?:Add File|Update File|Delete File|Move to): (.*)$/gm;

/** Returns the paths in the input of a file write. */
export function writtenPaths({ filePath, path, patchText, patch, operations }: JsonRecord): string[] {
  const patched = [patchText, patch]
    .filter((text) => typeof text === "string")
    .flatMap((text) => [...text.matchAll(PATCH_PATH)].map(([, named]) => named));
  // Entries that aren't records are dropped first, since reading a member of null would throw. A
  // move contributes both its source and its target, as either could be a protected file.
  const operated = (Array.isArray(operations) ? operations.filter(isRecord) : []).flatMap((operation) => [
    operation.path,
    operation.from,
    operation.to,
  ]);
  // The candidates come from unchecked input, so anything but text is left out here. An input
  // without paths gives an empty list, which the rule for file writes doesn't refuse.
  return [filePath, path, ...patched, ...operated].filter((candidate) => typeof candidate === "string");
}

/**
 * These names are protected in every folder, in lower case because isEngineConfig lowers the path
 * before it compares.
 */
const CONFIG_FILES = ["opencode.json", "opencode.jsonc", "runtime-opencode-config.json"];
/** Files and folders of the engine in the user's own configuration folder. */
const CONFIG_PLACES =
  /\/opencode\/(?:config\.json$|(?:plugins?|tools?|skills?|agents?|modes?|commands?)(?:\/|$))/;

/**
 * Expects a path in any notation. For " C:\x\OpenCode.JSON " the steps give "/c:/x/opencode.json",
 * whose last name is protected. Backslashes must be replaced before normalising, as the POSIX
 * rules don't treat them as separators. The leading slash lets CONFIG_PLACES match a relative path
 * too: "opencode/x/../plugin" becomes "/opencode/plugin".
 */
function isEngineConfig(candidate: string): boolean {
  // Normalise the path, as detours must not hide a folder's name.
  const path = posix.normalize(`/${candidate.trim().toLowerCase().replaceAll("\\", "/")}`);
  if (CONFIG_FILES.includes(posix.basename(path))) return true;
  // Compares whole names, so ".opencode" counts at any depth but "my.opencode" doesn't.
  return path.split("/").includes(".opencode") || CONFIG_PLACES.test(path);
}

function isApprovedSite(value: unknown, origins: readonly string[]): boolean {
  const url = parseUrl(value);
  return (
    url !== undefined &&
    !url.username &&
    !url.password &&
    url.origin !== "null" &&
    origins.includes(url.origin)
  );
}

/** Whether the request may upload data. Web sockets can send anything. */
function mayUpload({ url, hasUpload, method }: JsonRecord): boolean {
  // Has to come before the look at the method, as a web socket opens with a GET and would
  // otherwise count as reading.
  if (typeof url === "string" && /^wss?:/i.test(url)) return true;
  // Without a method and without hasUpload, the request counts as reading.
  return hasUpload === true || (typeof method === "string" && !isReading(method));
}
