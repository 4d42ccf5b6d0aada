// A question about the tab, shown in the tab's place. A site can neither draw over it nor answer it.
import type { BrowserApproval, BrowserTabState } from "@tidewell/types";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Announcement } from "../cards/announcement.tsx";
import { keepFocus } from "../cards/focus.ts";
import { plainText } from "../cards/plain-text.ts";
import { useReadingTime } from "../cards/reading-time.ts";
import type { Browser } from "../model/browser.ts";
import { useFocusOfTab } from "./browser-focus.ts";

/**
 * `BrowserPanel` passes the tab's own `browserApproval` as `card` and uses its id as the key, so
 * each new question mounts a new component with fresh fields.
 */
interface Props {
  tab: BrowserTabState;
  card: BrowserApproval;
  browser: Browser;
}

export function BrowserCard({ tab, card, browser }: Props) {
  // `denyLabel` has three cases: left out it becomes "Deny", a text is used as it is, and null
  // leaves the button away, since a default replaces only undefined.
  const { id, title, message, calledBySite, besideIt, detail, approveLabel, denyLabel = "Deny" } = card;
  // Undefined and empty differ here: without `defaultText` there is no answer field, with an empty
  // one there is an empty field.
  const { defaultText, wantsLogin } = card;
  const place = useRef<HTMLElement>(null);
  // In a low window, the panel would still be scrolled to the buttons of the question before.
  useLayoutEffect(() => place.current?.parentElement?.scrollIntoView(), []);
  // The hook runs its effect once, when the card mounts, and looks for a field inside `place` to
  // focus. The function it returns does nothing if the focus is outside the card.
  const giveFocusBack = useFocusOfTab(place, tab.tabId);
  useReadingTime(place);
  // The suggestion is read on mounting only, so a later render can't overwrite what the person has
  // typed.
  const [text, setText] = useState(defaultText ?? "");
  const [login, setLogin] = useState({ name: "", password: "" });
  // Both ways out of the card end here: submitting the form allows, the second button denies. The
  // card isn't removed here. It goes once the tab's state no longer carries this question.
  const answer = (isAllowed: boolean) => {
    // Don't wait until the card has gone: the next letters would be lost.
    giveFocusBack();
    // A login goes out as one text: the name "ann" and the password "x:y" become "ann:x:y". A
    // question without any field gives an empty text.
    const given = wantsLogin ? `${login.name}:${login.password}` : text;
    void browser.attempt((bridge) => bridge.approve(tab.tabId, id, isAllowed, given));
  };
  return (
    <section class="card browser-card" aria-label={plainText(title)} tabIndex={-1} ref={place}>
      <h2>{plainText(title)}</h2>
      {message && <p>{plainText(message)}</p>}
      {calledBySite && (
        <p class="called-by-site">
          The site calls {calledBySite.what} <bdi>{plainText(calledBySite.name)}</bdi>
        </p>
      )}
      {besideIt && (
        <p class="called-by-site">
          Beside it stands <bdi>{plainText(besideIt)}</bdi>
        </p>
      )}
      {detail && <pre dir="auto">{plainText(detail)}</pre>}
      <form
        onSubmit={(event) => {
          // Without this, the form would load a page of its own in place of this one. Enter in a
          // field arrives here as well, and counts as a press of the approving button.
          event.preventDefault();
          answer(true);
        }}
      >
        {defaultText !== undefined && (
          <div class="line-form">
            <input value={text} aria-label="Answer" onInput={(event) => setText(event.currentTarget.value)} />
          </div>
        )}
        {wantsLogin && (
          <>
            <div class="line-form">
              <input
                value={login.name}
                placeholder="Name"
                aria-label="Name"
                onInput={(event) => setLogin({ ...login, name: event.currentTarget.value })}
              />
            </div>
            <div class="line-form">
              <input
                type="password"
                value={login.password}
                placeholder="Password"
                aria-label="Password"
                onInput={(event) => setLogin({ ...login, password: event.currentTarget.value })}
              />
            </div>
          </>
        )}
        <div class="buttons">
          <button type="submit" class="primary" onMouseDown={keepFocus}>
            {approveLabel}
          </button>
          {denyLabel !== null && (
            <button type="button" onMouseDown={keepFocus} onClick={() => answer(false)}>
              {denyLabel}
            </button>
          )}
        </div>
      </form>
      <Announcement of={place} />
    </section>
  );
}
