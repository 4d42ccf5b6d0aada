// Names the model that will answer in a conversation, and offers the others.
import { useEffect, useMemo, useRef, useState } from "preact/hooks";
import { afterMenu } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { answeringModel, isSame, type Models } from "../model/models.ts";
import { distinctNames } from "../model/provider-names.ts";
import type { State } from "../model/state.ts";

/** Number of models from which a search field is shown. */
const MANY = 12;

interface Props {
  models: Models;
  /**
   * Key of the choice: the wanted model is read under this name, and a click in the menu stores
   * the new one under it.
   */
  draftName: string;
  state: State;
  /** Whether the person has begun a message. */
  isWriting: boolean;
  openSettings: () => void;
}

export function ModelPicker({ models, draftName, state, isWriting, openSettings }: Props) {
  const menu = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [search, setSearch] = useState("");
  // Only now ask an engine that has not told its models yet, as the person is about to rely on the shown name.
  const isReliedOn = state.phase.name === "ready" && (isOpen || isWriting);
  // Runs when the name begins to be relied on, not at each key the person types. The answer isn't
  // taken from the promise here: the list is drawn from the state.
  useEffect(() => {
    if (isReliedOn) void models.current();
  }, [isReliedOn]);
  const offer = state.models;
  const answering = offer && answeringModel(offer, models.wanted(draftName));
  const usable = offer?.providers ?? [];
  // Without an offer the label stays undefined, and the button says just "Model". With an offer
  // but no answering model, it depends on whether there are any providers to choose from.
  const label = answering?.name ?? (offer && (usable.length > 0 ? "Choose a model" : "No model yet"));
  // Called while drawing, to make the click handler of an entry. The action must therefore be
  // passed as a function, or it would run at once.
  const pick = (act: () => void) => afterMenu(menu, act);
  // Depends on the offer, as the fallback for a missing one is a new empty array at each drawing
  // and would defeat the memo.
  const names = useMemo(() => distinctNames(usable), [offer]);
  const wanted = search.trim().toLowerCase();
  // Looks in the provider's and the model's name joined by a space, so "north sw" finds "Swift 2"
  // of "North". An empty search fits every model.
  const fits = (name: string) => name.toLowerCase().includes(wanted);
  // Counts the models before the search narrows them, so that the field doesn't vanish while the
  // person types in it. It is there from 13 models on, not at 12.
  const count = usable.reduce((sum, provider) => sum + provider.models.length, 0);
  return (
    <>
      <button
        type="button"
        class="plain model"
        popovertarget="models"
        title="Model"
        aria-label={label ? `Model: ${label}` : "Model"}
      >
        <span class="title">{label ?? "Model"}</span>
        <Icon name="down" />
      </button>
      <div
        id="models"
        class="menu model-menu"
        popover="auto"
        ref={menu}
        onToggle={(event) => setOpen(event.newState === "open")}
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
        {isOpen &&
          usable.map(({ id: providerID, models: offered }) =>
            offered
              .filter(({ name }) => fits(`${names.get(providerID)} ${name}`))
              .map(({ id: modelID, name }) => (
                <button
                  type="button"
                  key={`${providerID}/${modelID}`}
                  aria-pressed={isSame({ providerID, modelID }, answering)}
                  onClick={pick(() => models.choose(draftName, { providerID, modelID }))}
                >
                  <span class="title">{name}</span>
                  <span class="path">{names.get(providerID)}</span>
                </button>
              )),
          )}
        <button type="button" class="last" onClick={pick(openSettings)}>
          Models and keys …
        </button>
      </div>
    </>
  );
}
