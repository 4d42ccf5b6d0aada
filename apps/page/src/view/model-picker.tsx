// Which model answers in a conversation. Without a choice it is the engine's own.
import { useEffect, useRef, useState } from "preact/hooks";
import { Icon } from "../cards/icons.tsx";
import { type NamedModel, readChoice } from "../model/lost-model.ts";
import { LAST_MODEL, type Memory, modelOf } from "../model/memory.ts";
import { distinctNames } from "../model/provider-names.ts";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Provider } from "../server/shapes.ts";
import { reason } from "../server/values.ts";

/** From here on a field helps to find one. */
const MANY = 12;

interface ChoiceNeeds {
  memory: Memory;
  draftName: string;
  workbench: Workbench;
  state: State;
}

export function useModelChoice({ memory, draftName, workbench, state }: ChoiceNeeds) {
  const own = modelOf(draftName);
  const recall = () => readChoice(memory.recall(own) || memory.recall(LAST_MODEL));
  const [choice, setChoice] = useState(recall);
  useEffect(() => setChoice(recall()), [state.changedDrafts]);
  const isReady = state.phase.name === "ready";
  useEffect(() => {
    if (!isReady || !choice) return;
    const check = () => void workbench.prompts.checkModel(draftName, choice);
    check();
    window.addEventListener("focus", check);
    return () => window.removeEventListener("focus", check);
  }, [isReady, choice?.providerID, choice?.modelID]);
  const choose = (model: NamedModel | undefined) => {
    setChoice(model);
    const kept = JSON.stringify(model ? [model] : []);
    memory.keep(own, kept);
    memory.keep(LAST_MODEL, kept);
  };
  return { choice, choose };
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
  const names = distinctNames(usable);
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
        {usable.map(({ id: providerID, models }) =>
          models
            .filter(({ name }) => fits(`${names.get(providerID)} ${name}`))
            .map(({ id: modelID, name }) => (
              <button
                type="button"
                key={`${providerID}/${modelID}`}
                aria-pressed={choice?.providerID === providerID && choice.modelID === modelID}
                onClick={pick(() => choose({ providerID, modelID, name }))}
              >
                <span class="title">{name}</span>
                <span class="path">{names.get(providerID)}</span>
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
