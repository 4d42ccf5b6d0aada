// Brings a component's text into the form that the engine reads. The body below the front matter stays as it is.
import { errorCode } from "@tidewell/base/errors.ts";
import { buildFrontmatter, parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { requireAcceptedSettings } from "../../engine/configuration/accepted-settings.ts";
import { toolsWithoutQuestion } from "../../workspace/records/agent-tools.ts";

export interface ComponentSource {
  /** Name of the component on disk. */
  name: string;
  text: string;
  title: string;
  description: string | null;
}

const MAX_DESCRIPTION_LENGTH = 1024;

/**
 * Reads a component as its authors' own tool does, which takes front matter that is no YAML: a line such as
 * "argument-hint: [number] [priority]", or a description that goes on in lines of examples.
 */
export function parseComponent(text: string): ReturnType<typeof parseFrontmatter> {
  try {
    return parseFrontmatter(text);
  } catch (error) {
    // Trying each of a thousand lines would hold up the whole server.
    if (errorCode(error) === "front_matter_too_large") throw error;
    const end = text.indexOf("\n---") + 1;
    const [start = "", ...entries] = text.slice(0, end).split(ENTRY_START);
    // Of two entries with the same key, the first one counts. The other belongs to an example.
    const byKey = new Map(
      entries.reverse().map((entry) => [entry.split(":", 1)[0], quotedUnlessYaml(entry)]),
    );
    return parseFrontmatter(start + [...byKey.values()].join("") + text.slice(end));
  }
}

const ENTRY_START = /^(?=[\w-]+:\s)/m;

function quotedUnlessYaml(entry: string): string {
  try {
    parseFrontmatter(`---\n${entry}---\n`);
    return entry;
  } catch {
    // Indented lines are meant as YAML. What their mistake hides can't be guessed.
    if (/\n[ \t]+\S/.test(entry)) return entry;
    const value = entry.slice(entry.indexOf(":") + 1).trim();
    return `${entry.split(":", 1)[0]}: ${JSON.stringify(value.replace(/\s+/g, " "))}\n`;
  }
}

/** Rewrites a skill. The engine loads a skill only under the name of its folder, and with a description. */
export function skillText(source: ComponentSource): string {
  const { data, body } = parseComponent(source.text);
  return buildFrontmatter({ ...data, name: source.name, description: descriptionOf(data, source) }) + body;
}

/**
 * Rewrites an agent. It is called after its file, as a name of its own could hide another agent. The person says what
 * it may do without asking, not the plugin. Of the other keys none stays: for a single value that the engine doesn't
 * accept, it refuses the whole workspace, and it sends unknown keys to the model's provider.
 */
export function agentText(source: ComponentSource): string {
  const { data, body } = parseComponent(source.text);
  const switches = toolSwitches(data.tools);
  const head = {
    description: descriptionOf(data, source),
    ...(switches && { tools: switches }),
    ...qualifiedModel(data.model),
  };
  requireAcceptedSettings({ agent: { one: head } });
  return buildFrontmatter(head) + body;
}

/** Lists the tools that the agent would use without asking the person. */
export function allowedTools(agent: string): string[] {
  try {
    return toolsWithoutQuestion(toolSwitches(parseComponent(agent).data.tools));
  } catch {
    // Unreadable, so the agent isn't installed.
    return [];
  }
}

/** Rewrites a command, which runs with the person's own agent and model. */
export function commandText(source: ComponentSource): string {
  const { data, body } = parseComponent(source.text);
  return buildFrontmatter({ description: descriptionOf(data, source), name: source.name }) + body;
}

function descriptionOf(data: JsonRecord, { name, title, description }: ComponentSource): string {
  const own = typeof data.description === "string" && data.description.trim() ? data.description : undefined;
  const text = own ?? nonBlank(description) ?? nonBlank(title) ?? name;
  return text.slice(0, MAX_DESCRIPTION_LENGTH);
}

/** Reads a text such as "Read, Grep", or a list. The engine's own form is kept, but with nothing except yes and no. */
function toolSwitches(tools: unknown): JsonRecord | undefined {
  if (isRecord(tools)) {
    return Object.fromEntries(Object.entries(tools).map(([name, isOn]) => [name, isOn === true]));
  }
  const list: unknown[] = typeof tools === "string" ? tools.split(",") : Array.isArray(tools) ? tools : [];
  const names = list.map(nonBlank).filter((name) => name !== undefined);
  // "*" is what an agent has anyway. Written down, it would be used without a question.
  if (names.length === 0 || names.includes("*")) return undefined;
  return Object.fromEntries(names.map((name) => [name.toLowerCase(), true]));
}

/** Keeps the model only with its provider's name. The engine doesn't know aliases such as "sonnet". */
function qualifiedModel(model: unknown): { model?: string } {
  return typeof model === "string" && /^[^\s/]+\/\S+$/.test(model) ? { model } : {};
}
