// Which model answers in a conversation. Without a choice it is the engine's own.
import { useRef, useState } from "preact/hooks";
import { Icon } from "../cards/icons.tsx";
import { LAST_MODEL, type Memory, modelOf } from "../model/memory.ts";
import type { ModelChoice, Provider } from "../server/shapes.ts";
import { list, reason, record, text } from "../server/values.ts";

/** From here on a field helps to find one. */
const MANY = 12;

export interface NamedModel extends ModelChoice {
  name: string;
}

export function useModelChoice(memory: Memory, draftName: string) {
  const own = modelOf(draftName);
  const [choice, setChoice] = useState(() => readChoice(memory.recall(own) || memory.recall(LAST_MODEL)));
  const choose = (model: NamedModel | undefined) => {
    setChoice(model);
    const kept = JSON.stringify(model ? [model] : []);
    memory.keep(own, kept);
    memory.keep(LAST_MODEL, kept);
  };
  return { choice, choose };
}

function readChoice(kept: string): NamedModel | undefined {
  const { providerID, modelID, name } = record(list(kept ? JSON.parse(kept) : [])[0]);
  if (!text(providerID) || !text(modelID)) return undefined;
  return { providerID: text(providerID), modelID: text(modelID), name: text(name) };
}

interface Props {
  choice: NamedModel | undefined;
  choose: (model: NamedModel | undefined) => void;
  load: () => Promise<Provider[]>;
  openSettings: () => void;
}

export function ModelPicker({ choice, choose, load, openSettings }: Props) {
  const menu = useRef<HTMLDivElement>(null);
  const [providers, setProviders] = useState<Provider[]>();
  const [problem, setProblem] = useState("");
  const [search, setSearch] = useState("");
  const read = () => {
    setProblem("");
    load().then(setProviders, (error) => setProblem(reason(error)));
  };
  const pick = (act: () => void) => () => {
    menu.current?.hidePopover();
    act();
  };
  const usable = (providers ?? []).filter(({ isConnected }) => isConnected !== false);
  const wanted = search.trim().toLowerCase();
  const fits = (name: string) => name.toLowerCase().includes(wanted);
  const count = usable.reduce((sum, { models }) => sum + models.length, 0);
  return (
    <>
      <button
        type="button"
        class="plain model"
        popovertarget="models"
        title="Model"
        aria-label={`Model: ${choice?.name ?? "the engine's choice"}`}
      >
        <span class="title">{choice?.name ?? "Model"}</span>
        <Icon name="down" />
      </button>
      <div
        id="models"
        class="menu model-menu"
        popover="auto"
        ref={menu}
        onToggle={(event) => event.newState === "open" && read()}
      >
        {count > MANY && (
          <input
            type="search"
            value={search}
            aria-label="Find a model"
            placeholder="Find a model"
            onInput={(event) => setSearch(event.currentTarget.value)}
          />
        )}
        <button type="button" aria-pressed={!choice} onClick={pick(() => choose(undefined))}>
          <span class="title">The engine's choice</span>
        </button>
        {usable.map(({ id: providerID, name: provider, models }) =>
          models
            .filter(({ name }) => fits(`${provider} ${name}`))
            .map(({ id: modelID, name }) => (
              <button
                type="button"
                key={`${providerID}/${modelID}`}
                aria-pressed={choice?.providerID === providerID && choice.modelID === modelID}
                onClick={pick(() => choose({ providerID, modelID, name }))}
              >
                <span class="title">{name}</span>
                <span class="path">{provider}</span>
              </button>
            )),
        )}
        {problem && <p class="failure">{problem}</p>}
        <button type="button" class="last" onClick={pick(openSettings)}>
          Models and keys …
        </button>
      </div>
    </>
  );
}
