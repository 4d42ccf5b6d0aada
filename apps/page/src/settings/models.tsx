// Keys of model providers, and of services for the agent's tools. The server keeps them, not this page.
import { useState } from "preact/hooks";
import { distinctNames } from "../model/provider-names.ts";
import { isReal, type Provider, readUsableProviders, USABLE_PROVIDERS } from "../server/providers.ts";
import type { SettingsClient } from "../server/settings-client.ts";
import { list, record, text, texts } from "../server/values.ts";
import { closeSettings, type Entry, type EntryProps } from "./entry.ts";
import { readOrganisationModels } from "./organisation/models-of.ts";
import { Confirm, Field, Form, Group, Item, Items, Problem, Read } from "./parts.tsx";
import { ProviderKeyForm } from "./provider-key-form.tsx";
import { useAnswer, useTask, useWatch } from "./tasks.ts";

/**
 * One reading of all that the page shows, built by `readKeys`. A provider is in at most one of
 * `setUpElsewhere`, `own` and `fromOrganisation`, so it gets a single row under "Your providers".
 * `off` is independent of these three and may name the same provider again.
 */
interface Keys {
  /** Providers whose key lies in the environment or with the engine, or that need none. */
  setUpElsewhere: Provider[];
  /** Providers whose key the person has entered, with the names under which the keys are stored. */
  own: Map<string, string[]>;
  /** Names of stored keys that belong to no provider. */
  others: string[];
  /** Names by the providers' ids, including providers that the engine lacks while it is being replaced. */
  names: Map<string, string>;
  /** Providers that came from the organisation. */
  fromOrganisation: Set<string>;
  /** Providers that settings switch off, even if there is a key. */
  off: Set<string>;
  /** Returns the settings of a provider that the engine doesn't accept. */
  refusedOf: (id: string) => string[];
}

/**
 * Asks for the five answers at once, as none depends on another, and then sorts providers and
 * stored names by comparing them. If one of the requests rejects, the whole reading does, so the
 * page never shows groups worked out from half of the answers.
 */
async function readKeys(server: SettingsClient, base: string): Promise<Keys> {
  const [engine, configured, stored, organisation, disabled] = await Promise.all([
    server.read(`${base}/opencode${USABLE_PROVIDERS}`),
    server.asHost("GET", "/runtime-config/providers"),
    server.asHost("GET", "/env/keys"),
    readOrganisationModels(server),
    server.read(`${base}/disabled-providers`),
  ]);
  const off = new Set(texts(record(disabled).providers));
  const refused = list(record(configured).refused).map(record);
  const refusedOf = (id: string) => {
    // The dot at the end keeps ids apart that begin alike: "provider.acme." doesn't match a key of
    // "acme-eu". For the id "acme", the refused key "provider.acme.options.timeout" is told as
    // "Left out: options.timeout", followed by the reason.
    const prefix = `provider.${id}.`;
    const own = refused.filter(({ key }) => text(key).startsWith(prefix));
    return own.map(({ key, reason }) => `Left out: ${text(key).slice(prefix.length)} ${text(reason)}`);
  };
  const variables = texts(record(stored).keys);
  const fromOrganisation = new Set(organisation.providers.map(({ id }) => id));
  const entries = Object.entries(record(record(configured).provider));
  const providers = readUsableProviders(engine).filter(isReal);
  // Later pairs win in a Map, so the engine's name for a provider replaces the configured one. An
  // entry that only the configuration has keeps its own name, or its id if that name is empty.
  const known = new Map([
    ...entries.map(([id, entry]) => [id, text(record(entry).name) || id] as const),
    ...providers.map(({ id, name }) => [id, name] as const),
  ]);
  // Names of the variables that each configured provider reads. These are only names from the
  // configuration; whether a key is stored under them is checked next.
  const used = new Map(entries.map(([id, entry]) => [id, texts(record(entry).env)]));
  const own = new Map(
    [...used].flatMap(([id, env]) => {
      // Only names that are in the store count. A provider that reads A_KEY and B_KEY, with only
      // B_KEY stored, is kept with B_KEY alone. With neither stored it is left out here, and
      // appears as set up elsewhere if the engine lists it.
      const kept = env.filter((name) => variables.includes(name));
      return kept.length > 0 && !fromOrganisation.has(id) ? [[id, kept]] : [];
    }),
  );
  // Taken from all configured providers, not just from `own`. So a stored key that a provider from
  // the organisation reads isn't listed among the keys for tools, where it could be removed as if
  // nothing used it.
  const taken = new Set([...used.values()].flat());
  const others = variables.filter((name) => !taken.has(name));
  const names = distinctNames([...known].map(([id, name]) => ({ id, name })));
  const setUpElsewhere = providers.filter(({ id }) => !own.has(id) && !fromOrganisation.has(id));
  return { setUpElsewhere, names, own, others, fromOrganisation, off, refusedOf };
}

function Models({ needs: { server, store }, base }: EntryProps) {
  const keys = useAnswer(() => readKeys(server, base));
  useWatch(keys.reload, false);
  // Shared by switching on and by both kinds of removal, with the problem shown in one place above
  // the lists. The keys are read again through it, as one removal can change several groups.
  const task = useTask(keys.reload);
  const switchOn = (id: string) =>
    server.change("DELETE", `${base}/disabled-providers/${encodeURIComponent(id)}`);
  return (
    <Read answer={keys} server={server}>
      {({ setUpElsewhere, names, own, others, fromOrganisation, off, refusedOf }) => (
        <>
          <Group hint="A key is a long password for programs. You make one on the website of a company that offers language models, mostly under “API keys”; what the agent uses is billed to your account there. Then you can choose among its models below each message field.">
            <ProviderKeyForm
              base={base}
              isTaken={(id) => fromOrganisation.has(id)}
              server={server}
              done={keys.reload}
              goOn={() => closeSettings(store)}
            />
          </Group>
          <Problem of={task} server={server} />
          {off.size > 0 && (
            <Group title="Switched off" hint="Settings of the engine say so, whatever key there is.">
              <Items empty="">
                {[...off].map((id) => (
                  <Item key={id} name={names.get(id) ?? id}>
                    <button
                      type="button"
                      disabled={task.isBusy}
                      onClick={() => void task.run(() => switchOn(id))}
                    >
                      Switch on
                    </button>
                  </Item>
                ))}
              </Items>
            </Group>
          )}
          <Group title="Your providers">
            <Items empty="None yet.">
              {[...own].map(([id, variables]) => (
                <Item
                  key={id}
                  name={names.get(id) ?? id}
                  detail={[variables.join(", "), ...refusedOf(id)].join("\n")}
                >
                  <Confirm
                    label="Remove"
                    sure="Remove the key"
                    act={() => void task.run(() => removeProviderKey(server, id, namesOnlyOf(id, own)))}
                  />
                </Item>
              ))}
              {[...fromOrganisation].map((id) => (
                <Item key={id} name={names.get(id) ?? id} state="From your organisation" />
              ))}
              {setUpElsewhere.map(({ id, name }) => (
                <Item key={id} name={names.get(id) ?? name} state="Set up elsewhere" />
              ))}
            </Items>
          </Group>
          <Group title="Keys for tools" hint="Such as OPENAI_API_KEY, with which the agent makes images.">
            <Items empty="None yet.">
              {others.map((name) => (
                <Item key={name} name={name}>
                  <Confirm
                    label="Remove"
                    sure="Remove the key"
                    act={() => void task.run(() => removeKey(server, name))}
                  />
                </Item>
              ))}
            </Items>
            <ToolKeyForm server={server} done={keys.reload} />
          </Group>
        </>
      )}
    </Read>
  );
}

/**
 * Has a task of its own, so that a failure is shown below this form and not with those of the
 * lists above. `done` reads the page's keys again.
 */
function ToolKeyForm({ server, done }: { server: SettingsClient; done: () => Promise<void> }) {
  const [name, setName] = useState("");
  const [value, setValue] = useState("");
  const task = useTask();
  const save = async () => {
    // The fields are emptied only if the task succeeds. After a failure, the name and the key stay
    // for another try.
    if (await task.run(() => server.asHost("PUT", "/env", { key: name.trim(), value: value.trim() }))) {
      setName("");
      setValue("");
    }
    await done();
  };
  return (
    <>
      <Form
        action="Save"
        isComplete={Boolean(name.trim() && value.trim())}
        task={task}
        submit={() => void save()}
      >
        <Field label="Name" value={name} change={setName} placeholder="SOME_API_KEY" />
        <Field label="Key" value={value} change={setValue} isSecret />
      </Form>
      <Problem of={task} server={server} />
    </>
  );
}

/**
 * The provider's entry goes first, then its keys one after the other. If the first request fails,
 * no key has been deleted; if a deletion fails, the later names are not tried. The caller passes
 * only names that no other provider in `own` needs.
 */
async function removeProviderKey(
  server: SettingsClient,
  id: string,
  names: readonly string[],
): Promise<void> {
  await server.asHost("PATCH", "/runtime-config/providers", { provider: { [id]: null } });
  for (const name of names) await removeKey(server, name);
}

/** Returns the keys that no other provider uses: sister services of one provider read the same key. */
function namesOnlyOf(id: string, own: Keys["own"]): string[] {
  // If "a" has K1 and "b" has K1 and K2, removing "b" deletes only K2, since "a" still reads K1.
  // Once "b" is gone, removing "a" deletes K1 too.
  const others = [...own].flatMap(([other, names]) => (other === id ? [] : names));
  return (own.get(id) ?? []).filter((name) => !others.includes(name));
}

async function removeKey(server: SettingsClient, name: string): Promise<void> {
  // Encoded because the person types the names of tool keys freely, and a slash in one would
  // otherwise change the path.
  await server.asHost("DELETE", `/env/${encodeURIComponent(name)}`);
}

export const modelsEntry: Entry = { id: "models", title: "Models", View: Models };
