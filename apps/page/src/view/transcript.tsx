// Shows the open conversation from top to bottom. The view follows what is new, unless the person has scrolled up to
// read.
import { isShortcut, SHORTCUTS } from "@tidewell/types/shortcuts.ts";
import type { ComponentProps } from "preact";
import { useEffect, useMemo, useRef, useState } from "preact/hooks";
import { ConversationApps } from "../apps/app-view.tsx";
import { Icon } from "../cards/icons.tsx";
import { openRequests, requestsHere } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import { forPeople, withSending } from "../model/transcript.ts";
import type { Workbench } from "../model/workbench.ts";
import { Ending, Working } from "./ending.tsx";
import { FindBar } from "./find-bar.tsx";
import { isToolAtWork, MessageView } from "./message.tsx";
import { usePartWindow } from "./part-window.ts";
import { copyWithoutColours } from "./plain-copy.ts";
import { isInApp, useReadingPlace } from "./reading-place.ts";

interface Props {
  state: State;
  workbench: Workbench;
  openModels: () => void;
}

/** Shows one conversation. Each needs a component of its own. */
export function Transcript({ state, workbench, openModels }: Props) {
  const { phase, workspaceId, conversationId, hasEarlier, busy } = state;
  const messages = useMemo(() => forPeople(state.messages), [state.messages]);
  // A ref, as a change of it need not draw anything. It is shared with useReadingPlace, and its
  // value at the time of drawing goes to usePartWindow.
  const isFollowing = useRef(true);
  // The state holds messages on their way to other conversations, too. Those must not appear here
  // or make this one look busy.
  const sending = state.sending.filter((one) => one.conversationId === conversationId);
  const { shown, isCut, grow, include } = usePartWindow(messages, isFollowing.current && !isInApp());
  const showEarlier = () => {
    // Parts that are already loaded are shown first. Only when none is held back are earlier
    // messages asked for.
    if (isCut) grow();
    else void workbench.conversations.showEarlierMessages();
  };
  // `beginning` joins the first message's id with its number of shown parts. It thus changes both
  // when a message is put above and when the same one gets more parts, as from "m1 3" to "m1 8".
  // Without anything earlier to show, `showEarlier` is undefined.
  const place = useReadingPlace({
    conversationId,
    beginning: shown[0] ? `${shown[0].id} ${shown[0].parts.length}` : "",
    sent: sending.at(-1)?.id,
    isFollowing,
    showEarlier: isCut || hasEarlier ? showEarlier : undefined,
    isConnected: phase.name === "ready",
  });
  /**
   * Stays at a step that the person opens: they want to read it, and not to be taken to the end that it has moved away.
   */
  const stayAtOpened = ({ target }: MouseEvent) => {
    // The click may land on an icon or a word within the button, so the search goes upwards. The
    // handler listens in the capture phase and so runs before the button's own handler opens the
    // step.
    if (target instanceof Element && target.closest("[aria-expanded]")) place.stay();
  };
  // The place is held before anything is added above.
  const goBack = () => {
    place.stay();
    showEarlier();
  };

  const [isFinding, setFinding] = useState(false);
  const isCovered = state.settings !== undefined;
  // The handler keeps the `isCovered` of the drawing in which it was made, so it is replaced
  // whenever that changes.
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const isInBrowser = event.target instanceof Element && event.target.closest(".browser");
      // While the settings are open, or when the key was pressed within `.browser`, the event is
      // left alone and its default action stays.
      if (!isShortcut(event, SHORTCUTS.findInConversation) || isCovered || isInBrowser) return;
      event.preventDefault();
      setFinding(true);
      // On the first press the bar isn't drawn yet and nothing is found here. On a later one, this
      // selects the old search text, so that typing replaces it.
      document.querySelector<HTMLInputElement>(".find-bar input")?.select();
      // Searching needs the whole conversation, so the rest is fetched while the bar is already
      // open.
      void workbench.conversations.showAllMessages();
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [isCovered]);
  const reveal = (messageId: string) => {
    place.stay();
    include(messageId);
  };

  const { address } = workbench.connection;
  // Depends on the values within the address and not on the object. A new object with the same
  // values thus keeps the context's value, and what reads it isn't drawn again.
  const apps = useMemo(
    () =>
      address && {
        place: { address, workspaceId, conversationId },
        openLink: (url: string) => workbench.openLink(url),
      },
    [address?.baseUrl, address?.token, workspaceId, conversationId],
  );
  const isWaiting = requestsHere(openRequests(state), state).length > 0;
  // An open request makes the agent wait for the person, so the conversation doesn't count as busy
  // then, though `busy` may still list it.
  const isBusy = phase.name === "ready" && busy.has(conversationId) && !isWaiting;
  // A message on its way counts as work at once, even before the conversation is listed as busy or
  // while the connection isn't ready.
  const isWorking = sending.length > 0 || isBusy;
  // This is the last answer even if the person has written since, so it need not be the last
  // message.
  const answer = messages.findLast(({ role }) => role === "assistant");
  // A tool takes its time without a word, too.
  const isSilent = isBusy && state.isSilent && !busy.get(conversationId) && !answer?.parts.some(isToolAtWork);
  // Both must hold: the standstill belongs to this very answer, and nothing runs. A newer answer
  // or renewed work ends it.
  const isStandingStill = answer !== undefined && answer.id === state.standstill && !busy.has(conversationId);
  return (
    <div
      class="transcript"
      ref={place.scroller}
      onScroll={place.onScroll}
      onWheel={place.onWheel}
      data-session-surface-id={conversationId}
    >
      {isFinding && <FindBar messages={messages} reveal={reveal} close={() => setFinding(false)} />}
      <section
        class={place.isSeeking ? "column seeking" : "column"}
        ref={place.content}
        aria-label="Conversation"
        onClickCapture={stayAtOpened}
        onCopy={copyWithoutColours}
      >
        {(isCut || hasEarlier) && (
          <button type="button" class="earlier" onClick={goBack}>
            Show earlier messages
          </button>
        )}
        <ConversationApps.Provider value={apps}>
          {withSending(shown, sending, state.messages).map((message) => (
            <Entry
              key={message.id}
              message={message}
              isOver={isStandingStill || message.id !== answer?.id}
              isPast={message.id !== messages.at(-1)?.id}
            />
          ))}
        </ConversationApps.Provider>
        {isWorking && (
          <Working
            step={answer?.parts.at(-1)?.id ?? answer?.id ?? conversationId}
            retry={busy.get(conversationId)}
            tryAgain={isSilent ? () => workbench.conversations.startOver() : undefined}
          />
        )}
        {!isWorking && !isWaiting && (
          <Ending
            state={state}
            workbench={workbench}
            openModels={openModels}
            isStandingStill={isStandingStill}
          />
        )}
      </section>
      {place.isAway && (
        <button type="button" class="to-end" aria-label="Go to the newest message" onClick={place.toEnd}>
          <Icon name="down" />
        </button>
      )}
    </div>
  );
}

/**
 * Returns the same element while the three values are the same, and Preact then skips the whole
 * message. While an answer grows, messages whose objects haven't changed cost nothing. A new prop
 * must also go into the list of dependencies, or its changes won't be seen.
 */
function Entry({ message, isOver, isPast }: ComponentProps<typeof MessageView>) {
  return useMemo(
    () => <MessageView message={message} isOver={isOver} isPast={isPast} />,
    [message, isOver, isPast],
  );
}
