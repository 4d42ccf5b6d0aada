// The toolbar of a tab: back, forward, reload, the address, finding in the page, and who may use the browser. Each tab
// needs a component of its own.
import type { BrowserTabState } from "@tidewell/types";
import { useEffect, useRef, useState } from "preact/hooks";
import { NO_TAB, shownTab, tabWithKeys, turnByMouse, turnToSite } from "../cards/focus.ts";
import { Icon, type IconName } from "../cards/icons.tsx";
import type { BrowserBridge } from "../host/bridge.ts";
import type { Browser } from "../model/browser.ts";
import { shownAddress } from "./address.ts";
import { SiteTools } from "./browser-site-tools.tsx";

/**
 * `tab` is undefined if there is none in front, and also while a new one is being made. The three
 * navigation buttons are then disabled and the address is empty, but it can be typed into.
 */
interface Props {
  tab: BrowserTabState | undefined;
  browser: Browser;
}

export function BrowserToolbar({ tab, browser }: Props) {
  const [isFinding, setFinding] = useState(false);
  // Opens the find line. While that is open, `FindLine` listens to the same event and selects its
  // text, so a second call starts a new search.
  useEffect(() => {
    const find = () => setFinding(true);
    window.addEventListener("tidewell:browser:find", find);
    return () => window.removeEventListener("tidewell:browser:find", find);
  }, []);
  // Used by Escape and by the cross of the find line. Both give the keys back to the site.
  const stopFinding = () => {
    setFinding(false);
    turnToSite();
  };
  // Builds one navigation button. `act` gets the bridge from `browser.attempt`, so the callers
  // never deal with the bridge themselves.
  const step = (
    label: string,
    icon: IconName,
    isPossible: boolean,
    act: (bridge: BrowserBridge) => Promise<void>,
  ) => (
    <button
      type="button"
      class="plain"
      aria-label={label}
      disabled={!isPossible}
      onClick={(event) => {
        void browser.attempt(act);
        if (tab) turnByMouse(event, tab);
      }}
    >
      <Icon name={icon} />
    </button>
  );
  return (
    <>
      <div class="browser-toolbar" role="toolbar" aria-label="Navigation">
        {step("Back", "back", tab?.canGoBack === true, (bridge) => bridge.back())}
        {step("Forward", "right", tab?.canGoForward === true, (bridge) => bridge.forward())}
        {step("Reload", "reload", tab !== undefined, (bridge) => bridge.reload())}
        <AddressField
          url={tab?.url ?? ""}
          hasBadCertificate={tab?.hasBadCertificate === true}
          browser={browser}
        />
        {tab && <SiteTools tab={tab} />}
        <button type="button" class="plain" aria-label="Browser menu" popovertarget="browser-menu">
          <Icon name="more" />
        </button>
        <BrowserMenu browser={browser} find={() => setFinding(true)} />
      </div>
      {isFinding && <FindLine browser={browser} close={stopFinding} />}
    </>
  );
}

interface AddressFieldProps {
  url: string;
  hasBadCertificate: boolean;
  browser: Browser;
}

/**
 * The field has two layers. The input holds the full address, and a span with the address in parts
 * is rendered beside it while nothing is typed. The first typed letter removes the span. Escape,
 * leaving the field or a successful submit brings it back.
 */
function AddressField({ url, hasBadCertificate, browser }: AddressFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  /** The text that the person is typing. Undefined if the field shows the tab's own address. */
  const [typed, setTyped] = useState<string>();
  // Why the last address was not opened. As long as it is set, leaving the field keeps the typed
  // text, so that it can be corrected.
  const [problem, setProblem] = useState<string>();
  const address = url === "about:blank" ? "" : url;
  const shown = shownAddress(address);
  const isDoubtful = hasBadCertificate && shown?.isSecure === true;
  useEffect(() => {
    const enter = () => field.current?.select();
    window.addEventListener("tidewell:browser:address", enter);
    // Focus the field in an empty tab, unless a site has opened the tab, which is shown at once. Also leave the focus
    // if the person is writing: the agent may have opened this tab, and they must not end up typing here.
    const isWriting = document.activeElement?.matches("input, textarea") || tabWithKeys() === NO_TAB;
    // This `address` is the one from the first render, as the effect runs once. A tab that becomes
    // empty later doesn't pull the focus here.
    if (!address && !shownTab() && !isWriting) enter();
    return () => window.removeEventListener("tidewell:browser:address", enter);
  }, []);
  const submit = async (event: Event) => {
    event.preventDefault();
    // Enter without typing opens the present address again. A field that was emptied passes on its
    // empty text, because `??` replaces only undefined.
    const wrong = await browser.go(typed ?? address);
    setProblem(wrong);
    // The typed text and the focus stay, so the person can correct the address at once.
    if (wrong) return;
    // Don't leave this to `onBlur`, which keeps the text while it knows of a problem from an
    // earlier try.
    setTyped(undefined);
    field.current?.blur();
    turnToSite();
  };
  return (
    <form class="address" onSubmit={(event) => void submit(event)}>
      <input
        ref={field}
        dir="ltr"
        value={typed ?? address}
        placeholder="Address"
        aria-label={isDoubtful ? "Address, not secure" : "Address"}
        aria-invalid={problem !== undefined}
        spellcheck={false}
        autocomplete="off"
        onFocus={(event) => typed === undefined && event.currentTarget.select()}
        onInput={(event) => {
          // An emptied field gives an empty text, not undefined. Otherwise the tab's address would
          // jump back as soon as the last letter was deleted.
          setTyped(event.currentTarget.value);
          setProblem(undefined);
        }}
        // The field stays the active one while another program's window is in front: the person types on afterwards.
        onBlur={({ currentTarget }) =>
          !problem && document.activeElement !== currentTarget && setTyped(undefined)
        }
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          // Anywhere else, Escape stops the agent.
          event.stopPropagation();
          // Shows the tab's own address again. The field keeps the focus.
          setTyped(undefined);
          setProblem(undefined);
        }}
      />
      {shown && typed === undefined && (
        <span class="address-shown" aria-hidden="true" dir="ltr">
          {!shown.isSecure && <span class="address-open">http://</span>}
          {isDoubtful && <span class="address-open address-doubtful">Not secure</span>}
          <span class="address-host">
            <span>{shown.host}</span>
          </span>
          <span class="address-rest">{shown.rest}</span>
        </span>
      )}
      {problem && (
        <span class="address-problem" role="alert">
          {problem}
        </span>
      )}
    </form>
  );
}

/**
 * The input keeps its own text, which is read only when a search starts. Typing alone therefore
 * neither searches nor changes "Not found".
 */
function FindLine({ browser, close }: { browser: Browser; close: () => void }) {
  const field = useRef<HTMLInputElement>(null);
  // Starts as true, so that "Not found" can't appear before the first search has been answered.
  const [isFound, setFound] = useState(true);
  useEffect(() => {
    const enter = () => field.current?.select();
    enter();
    window.addEventListener("tidewell:browser:find", enter);
    return () => window.removeEventListener("tidewell:browser:find", enter);
  }, []);
  // "Previous" searches backwards; "Next" and Enter search forwards. Each answer replaces the one
  // before, so "Not found" goes away with the next hit.
  const find = (backwards: boolean) =>
    browser.attempt(async (bridge) => setFound(await bridge.find(field.current?.value ?? "", backwards)));
  return (
    <form
      class="browser-line"
      onSubmit={(event) => {
        event.preventDefault();
        void find(false);
      }}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        // Here too, Escape must not get as far as stopping the agent.
        event.stopPropagation();
        close();
      }}
    >
      <input ref={field} aria-label="Find in the page" placeholder="Find in the page" />
      {!isFound && <span role="status">Not found</span>}
      <button type="button" onClick={() => void find(true)}>
        Previous
      </button>
      <button type="submit">Next</button>
      <button type="button" class="plain" aria-label="Stop finding" onClick={close}>
        <Icon name="cross" />
      </button>
    </form>
  );
}

function BrowserMenu({ browser, find }: { browser: Browser; find: () => void }) {
  const menu = useRef<HTMLDivElement>(null);
  // Read from `browser` on mounting only. Afterwards the label follows this state, which the entry
  // below changes itself.
  const [isAgentOff, setAgentOff] = useState(browser.isAgentOff);
  const entry = (label: string, act: () => unknown) => (
    <button
      type="button"
      onClick={() => {
        // Close the menu before acting: hiding a popover can put the focus back where it was, and
        // would take it from whatever `act` has focused.
        menu.current?.hidePopover();
        act();
      }}
    >
      {label}
    </button>
  );
  return (
    <div id="browser-menu" class="menu" popover="auto" ref={menu}>
      {entry("Find in the page", find)}
      {entry(isAgentOff ? "Let the agent use the browser" : "Keep the agent out of the browser", () => {
        // Both lines use the value of the same render, so label and setting get the same new one:
        // false becomes true in both. The label changes at once, without waiting for the browser.
        setAgentOff(!isAgentOff);
        void browser.setAgentOff(!isAgentOff);
      })}
    </div>
  );
}
