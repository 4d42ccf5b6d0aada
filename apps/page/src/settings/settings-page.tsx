// The settings: a list at the side, and the page that was chosen from it. In a narrow window one after the other.
import { useEffect, useRef, useState } from "preact/hooks";
import { returnToComposer } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { Notices } from "../cards/notices.tsx";
import { Approvals } from "../cards/requests.tsx";
import type { State } from "../model/state.ts";
import { ENTRY_GROUPS, entryGroupsFor } from "./entries.ts";
import { closeSettings, type Entry, type SettingsNeeds } from "./entry.ts";

/**
 * Passed to an entry's View when `workspaceId` matches no workspace. Entries of the app can still
 * be opened then, and their View gets empty strings instead of `undefined`.
 */
const NOWHERE = { id: "", name: "", path: "", folder: "" };

/**
 * The id in `state.settings` decides which page is open, and the focus follows from that. Clicks
 * therefore only write an id to the store; the next render does the rest.
 */
export function SettingsPage({ state, needs }: { state: State; needs: SettingsNeeds }) {
  const { store, workbench } = needs;
  const { settings = "", workspaces, workspaceId } = state;
  const page = useRef<HTMLDivElement>(null);
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  const isUsable = (entry: Entry) => entry.isOfApp || workspace !== undefined;
  const isPresent = usePresence(needs);
  const groups = entryGroupsFor(needs.desktop !== undefined)
    .map(({ title, entries }) => ({
      title: title ?? workspace?.name ?? "",
      entries: entries.filter((entry) => isUsable(entry) && isPresent(entry)),
    }))
    .filter(({ entries }) => entries.length > 0);
  const all = groups.flatMap(({ entries }) => entries);
  // Falls back to the first entry when `settings` is empty or names an entry that isn't shown, for
  // instance one whose feature hasn't answered yet. Once that entry appears, `open` switches to
  // it. It is `undefined` only when there are no entries at all.
  const open = all.find(({ id }) => id === settings) ?? all[0];
  const close = () => closeSettings(store);

  const isList = settings === "";
  /** True while the arrow keys move through the list. They only show a page; opening one moves the focus to it. */
  const isLooking = useRef(false);
  // Move the focus also if another page is opened from outside, or appears only now.
  useEffect(() => {
    // After an arrow key the focus stays on the marked entry of the list, so that the next arrow
    // key still reaches `step`. Otherwise it goes to the heading, which takes focus from code
    // thanks to its `tabIndex` of -1.
    const place = isList || isLooking.current ? "[aria-current]" : "h1";
    // One arrow key counts for one move only. If this stayed true, a page opened by a click
    // afterwards would leave the focus in the list.
    isLooking.current = false;
    page.current?.querySelector<HTMLElement>(place)?.focus();
  }, [open?.id, isList]);
  // `returnToComposer` is handed back as the cleanup, so it runs when the settings close, not when
  // they open.
  useEffect(() => returnToComposer, []);

  const step = (event: KeyboardEvent) => {
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const from = event.target instanceof HTMLElement ? event.target.dataset.entry : undefined;
    // Doesn't wrap around: up from the first entry looks at index -1 and finds nothing. From the
    // Back button `from` is undefined and `findIndex` gives -1, so down leads to index 0, the
    // first entry, and up to nothing.
    const next = by && all[all.findIndex(({ id }) => id === from) + by];
    if (!next) return;
    // Only reached when there is an entry to go to, so other keys, and arrows at either end, keep
    // what the browser does with them.
    event.preventDefault();
    // When the page isn't visible beside the list, choosing an entry would leave the list, so the
    // arrow only moves the focus there. Set this before the store changes, as the focus effect
    // reads it after the render that follows.
    isLooking.current = page.current?.querySelector("main")?.checkVisibility() === true;
    if (isLooking.current) store.set({ settings: next.id });
    else page.current?.querySelector<HTMLElement>(`[data-entry="${next.id}"]`)?.focus();
  };
  return (
    <div class="settings" data-is-list={isList} ref={page}>
      <nav aria-label="Settings" onKeyDown={step}>
        <button type="button" class="back" onClick={close} title="Esc">
          <Icon name="back" /> Back
        </button>
        {groups.map(({ title, entries }) => (
          <section key={title} aria-label={title}>
            <h2>{title}</h2>
            {entries.map(({ id, title: name }) => (
              <button
                type="button"
                key={id}
                data-entry={id}
                aria-current={id === open?.id ? "page" : undefined}
                onClick={() => store.set({ settings: id })}
              >
                {name}
              </button>
            ))}
          </section>
        ))}
      </nav>
      <main>
        <div class="settings-column">
          <div class="settings-dock">
            <Notices
              state={state}
              store={store}
              workbench={workbench}
              links={needs.links}
              desktop={needs.desktop}
            />
            <Approvals state={state} workbench={workbench} />
          </div>
          {open && (
            <>
              <header>
                <button
                  type="button"
                  class="plain to-list"
                  aria-label="All settings"
                  onClick={() => store.set({ settings: "" })}
                >
                  <Icon name="back" />
                </button>
                <h1 tabIndex={-1}>{open.title}</h1>
              </header>
              <open.View
                key={`${open.id} ${workspaceId}`}
                needs={needs}
                state={state}
                workspace={workspace ?? NOWHERE}
                base={`/workspace/${encodeURIComponent(workspaceId)}`}
              />
            </>
          )}
        </div>
      </main>
    </div>
  );
}

/** Tells which entries to show. Some appear only once their feature has answered. */
function usePresence(needs: SettingsNeeds): (entry: Entry) => boolean {
  // The answers live in `needs`, not in this component, so entries already known to be there show
  // at once on the first render.
  const { present } = needs;
  const [, redraw] = useState(0);
  useEffect(() => {
    for (const { id, isThere } of ENTRY_GROUPS.flatMap(({ entries }) => entries)) {
      if (!isThere) continue;
      // A failed question counts as "not there". Each is asked once per mount, without waiting for
      // the others.
      void isThere(needs)
        .catch(() => false)
        .then((isNow) => {
          if (present.get(id) === isNow) return;
          present.set(id, isNow);
          // Changing `present` doesn't render anything by itself, hence the counter.
          redraw((count) => count + 1);
        });
    }
  }, []);
  // Entries without `isThere` always show. The others stay hidden while their answer is
  // outstanding.
  return ({ id, isThere }) => !isThere || present.get(id) === true;
}
