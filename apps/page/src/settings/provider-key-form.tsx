// Takes the key of one of the providers that the engine knows.
import { FREE_PROVIDER } from "@tidewell/types/free-provider.ts";
import { useState } from "preact/hooks";
import { isOfOrganisation } from "../model/provider-names.ts";
import { type Provider, readCatalogue } from "../server/providers.ts";
import type { SettingsClient } from "../server/settings-client.ts";
import { Field, Form, Item, Items, Problem } from "./parts.tsx";
import { useAnswer, useTask } from "./tasks.ts";

type Offered = Omit<Provider, "models">;

/**
 * The providers that most people look for, out of more than two hundred. They are there before the engine has listed
 * the others.
 */
const COMMON: Offered[] = [
  { id: "anthropic", name: "Anthropic", env: ["ANTHROPIC_API_KEY"] },
  { id: "openai", name: "OpenAI", env: ["OPENAI_API_KEY"] },
  { id: "google", name: "Google", env: ["GOOGLE_API_KEY"] },
  { id: "mistral", name: "Mistral", env: ["MISTRAL_API_KEY"] },
  { id: "openrouter", name: "OpenRouter", env: ["OPENROUTER_API_KEY"] },
  { id: "xai", name: "xAI", env: ["XAI_API_KEY"] },
  { id: "deepseek", name: "DeepSeek", env: ["DEEPSEEK_API_KEY"] },
  { id: "groq", name: "Groq", env: ["GROQ_API_KEY"] },
];

/**
 * The engine's list of all providers. It is read only once in the life of the page, as the engine does nothing else
 * meanwhile.
 */
let catalogue: Offered[] | undefined;

async function readOffered(server: SettingsClient, base: string): Promise<Offered[]> {
  if (catalogue) return catalogue;
  const listed = readCatalogue(await server.read(`${base}/opencode/provider`));
  // Add the free provider: the engine doesn't list it while it is switched off, and a key switches it on.
  const all = [...listed.filter(({ id }) => id !== FREE_PROVIDER.id), FREE_PROVIDER];
  catalogue = all
    .filter(({ id }) => !isOfOrganisation(id))
    .map(({ id, name, env }) => ({ id, name, env }))
    .sort((one, other) => one.name.localeCompare(other.name));
  return catalogue;
}

interface Props {
  base: string;
  isTaken: (id: string) => boolean;
  server: SettingsClient;
  done: () => Promise<void>;
  /** Leads to the conversation, where the new model can be asked. */
  goOn: () => void;
}

export function ProviderKeyForm({ base, isTaken, server, done, goOn }: Props) {
  const offered = useAnswer(() => readOffered(server, base));
  const common = COMMON.filter(({ id }) => !isTaken(id));
  const others = (offered.value ?? []).filter(
    ({ id }) => !isTaken(id) && !COMMON.some((one) => one.id === id),
  );
  const [chosen, choose] = useState("");
  const [key, setKey] = useState("");
  const [isSaved, setSaved] = useState(false);
  const task = useTask();
  const provider = [...common, ...others].find(({ id }) => id === chosen);
  const save = async () => {
    if (!provider) return;
    setSaved(false);
    const isDone = await task.run(() => saveProviderKey(server, provider, key.trim()));
    if (isDone) {
      // What was typed or chosen meanwhile stays.
      setKey((now) => (now === key ? "" : now));
      // Have the person choose a provider again, or the key of the next one could take the place of this one.
      choose((now) => (now === chosen ? "" : now));
    }
    await done();
    setSaved(isDone);
  };
  return (
    <>
      <Form action="Save" isComplete={Boolean(provider && key.trim())} task={task} submit={() => void save()}>
        <div class="field">
          <label for="provider">Provider</label>
          <select
            id="provider"
            value={provider?.id ?? ""}
            onChange={({ currentTarget }) => choose(currentTarget.value)}
          >
            <option value="" disabled>
              Choose one
            </option>
            <Options label="Often used" providers={common} />
            <Options label="From A to Z" providers={others} />
            {!offered.value && <option disabled>Reading the others …</option>}
          </select>
        </div>
        <Field label="Key" value={key} change={setKey} isSecret />
      </Form>
      {isSaved && (
        <div role="status">
          <Items empty="">
            <Item name="The key is saved.">
              <button type="button" onClick={goOn}>
                Write to the agent
              </button>
            </Item>
          </Items>
        </div>
      )}
      <Problem of={{ ...task, failure: offered.failure }} server={server} />
      <Problem of={task} server={server} />
    </>
  );
}

function Options({ label, providers }: { label: string; providers: Offered[] }) {
  if (providers.length === 0) return null;
  return (
    <optgroup label={label}>
      {providers.map(({ id, name }) => (
        <option key={id} value={id}>
          {name}
        </option>
      ))}
    </optgroup>
  );
}

/** Stores the key, then the provider: the engine reads both when the provider is stored. */
async function saveProviderKey(
  server: SettingsClient,
  { id, name, env }: Offered,
  key: string,
): Promise<void> {
  // Take the last variable for a key. Those before it may name the account, or be a pair that can replace the key.
  const variable =
    env.findLast((one) => /KEY|TOKEN|_PAT$/.test(one)) ??
    env[0] ??
    `${id.replace(/\W/g, "_").toUpperCase()}_API_KEY`;
  // Some organisations allow only their own providers. Ask for that before anything is stored.
  await server.ask("POST", "/managed-policy/evaluate", { action: "provider", input: { providerID: id } });
  await server.asHost("PUT", "/env", { key: variable, value: key });
  await server.asHost("PATCH", "/runtime-config/providers", {
    provider: { [id]: { name, env: [variable] } },
  });
}
