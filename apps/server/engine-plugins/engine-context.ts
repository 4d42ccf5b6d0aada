// What a plugin can ask of the engine in which it runs.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

export interface EngineContext {
  /** The workspace's folder. */
  directory: string;
  /** The top of its repository, or the root of the file system if the engine finds none. */
  worktree: string;
  abilitiesOf(model: unknown): Promise<ModelAbilities>;
  /** Has the engine store a part in place of the one with the same id. */
  replaceStored(part: JsonRecord): Promise<void>;
  /** Reads a path of the engine. Returns undefined when the engine refuses. */
  read(path: string): Promise<unknown>;
  /** Sends a request without a body, which changes something. */
  change(method: "post" | "delete", path: string): Promise<void>;
}

/** What a model takes. Images and an ordinary length when the engine doesn't say. */
export interface ModelAbilities {
  canSeeImages: boolean;
  /** Greatest length of a request in tokens. Above it the engine sums up the conversation. */
  maxTokens: number;
}

const CAPABILITIES_MS = 2000;
/** Length of a conversation that nearly all models take. */
const USUAL_TOKENS = 128_000;
/** The most that the engine keeps free for an answer. */
const MAX_ANSWER_TOKENS = 32_000;

/** Makes the context from what the engine hands to a plugin. */
export function contextOf({ directory, worktree, client }: JsonRecord): EngineContext {
  /** Plugins start anew with each change of the settings, so what a model can do stays the same. */
  const abilities = new Map<string, ModelAbilities>();
  return {
    directory: asText(directory),
    worktree: asText(worktree),
    async abilitiesOf(model) {
      const { providerID, modelID } = ensurePlainObject(model);
      const name = `${providerID}/${modelID}`;
      const remembered = abilities.get(name);
      if (remembered) return remembered;
      const listed = await withDeadline(CAPABILITIES_MS, () => listProviders(client)).catch(() => []);
      const provider = listed.find(({ id }) => id === providerID);
      const known = ensurePlainObject(ensurePlainObject(provider?.models)[asText(modelID)]);
      const found = {
        canSeeImages: ensurePlainObject(ensurePlainObject(known.capabilities).input).image !== false,
        maxTokens: maxTokensOf(ensurePlainObject(known.limit)),
      };
      if (known.limit) abilities.set(name, found);
      return found;
    },
    async read(path) {
      const http = httpOf(client);
      return typeof http.get === "function"
        ? ensurePlainObject(await http.get({ url: path })).data
        : undefined;
    },
    async change(method, url) {
      const send = httpOf(client)[method];
      if (typeof send === "function") await send({ url });
    },
    async replaceStored(part) {
      const http = httpOf(client);
      if (typeof http.patch !== "function") return;
      const { sessionID, messageID, id } = part;
      const url = `/session/${sessionID}/message/${messageID}/part/${id}`;
      const headers = { "Content-Type": "application/json" };
      await http.patch({ url, headers, body: part });
    },
  };
}

function maxTokensOf({ context, input, output }: JsonRecord): number {
  if (typeof input === "number" && input > 0) return input;
  const whole = typeof context === "number" && context > 0 ? context : USUAL_TOKENS;
  const answer = typeof output === "number" ? Math.min(output, MAX_ANSWER_TOKENS) : 0;
  return Math.max(whole - answer, whole / 2);
}

/** Gives access to routes for which the client has no method. */
function httpOf(client: unknown): JsonRecord {
  return ensurePlainObject(ensurePlainObject(client)._client);
}

async function listProviders(client: unknown): Promise<JsonRecord[]> {
  const config = ensurePlainObject(ensurePlainObject(client).config);
  if (typeof config.providers !== "function") return [];
  const { data } = ensurePlainObject(await config.providers());
  const { providers } = ensurePlainObject(data);
  return Array.isArray(providers) ? providers.filter(isRecord) : [];
}
