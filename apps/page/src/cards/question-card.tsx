// A question of the agent, with the answers that it offers and room for another one.
import { useRef, useState } from "preact/hooks";
import { answersOf, type Memory, recallJson } from "../model/memory.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Ask, Question } from "../server/shapes.ts";
import { Card } from "./card.tsx";
import { returnToComposer } from "./focus.ts";
import { plainText } from "./plain-text.ts";

interface Draft {
  chosen: readonly string[];
  written: string;
}

/**
 * Untouched asks share this object, so a change must build a new draft and never write into an old
 * one.
 */
const EMPTY: Draft = { chosen: [], written: "" };

interface Props {
  question: Question;
  workbench: Workbench;
  memory: Memory;
}

/**
 * Keeps one draft per ask, matched by index. AskFields hands back a whole new draft, change puts
 * it into the state and the memory, and the answers are worked out from the drafts at each render.
 */
export function QuestionCard({ question, workbench, memory }: Props) {
  const { id, asks, conversationId } = question;
  // Keep half-written answers while the person looks at another conversation. They are deleted with the conversation,
  // as the question itself may be gone long before.
  const name = answersOf(conversationId);
  // Read afresh at each use: the cards of one conversation share this entry, and an older copy
  // would overwrite what another card has kept since.
  const readKept = () => recallJson<Record<string, readonly Draft[]>>(memory, name) ?? {};
  // Only the first render takes up the kept drafts, so another question needs a card of its own,
  // which the key by id in the list gives it.
  const [drafts, setDrafts] = useState<readonly Draft[]>(() => readKept()[id] ?? asks.map(() => EMPTY));
  const change = (changed: readonly Draft[]) => {
    setDrafts(changed);
    memory.keep(name, JSON.stringify({ ...readKept(), [id]: changed }));
  };
  // Chosen labels come first, then the trimmed text: ["A"] with " b " gives ["A", "b"]. Blank text
  // drops out, so spaces alone leave an ask unanswered.
  const answers = drafts.map(({ chosen, written }) => [...chosen, written.trim()].filter(Boolean));
  const isComplete = answers.every((answer) => answer.length > 0);
  // Takes a request that is already under way. Unless it yields true, the drafts stay for another
  // try; otherwise only this question's entry goes and those of others remain.
  const decide = async (act: Promise<boolean>) => {
    if (!(await act)) return;
    const { [id]: _, ...others } = readKept();
    memory.keep(name, Object.keys(others).length > 0 ? JSON.stringify(others) : "");
  };
  // A click by script does nothing on a disabled button, so Enter can't send incomplete answers.
  const button = useRef<HTMLButtonElement>(null);
  return (
    <Card
      title={asks.length > 1 ? "The agent has questions" : "The agent has a question"}
      body={asks.map((ask, index) => (
        <AskFields
          key={index}
          name={`${id}-${index}`}
          ask={ask}
          draft={drafts[index] ?? EMPTY}
          change={(draft) => change(drafts.map((one, at) => (at === index ? draft : one)))}
          // Click the button rather than answer here, as a click also moves the focus out of the card.
          submit={() => button.current?.click()}
        />
      ))}
    >
      <button
        type="button"
        class="primary"
        ref={button}
        disabled={!isComplete}
        onClick={() => void decide(workbench.answers.answerQuestion(question, answers))}
      >
        Answer
      </button>
      <button type="button" onClick={() => void decide(workbench.answers.skipQuestion(question))}>
        Skip
      </button>
    </Card>
  );
}

interface AskProps {
  /**
   * Groups the radio buttons. It must differ for each ask, or a choice in one would clear the
   * choice in another.
   */
  name: string;
  ask: Ask;
  draft: Draft;
  change: (draft: Draft) => void;
  submit: () => void;
}

function AskFields({ name, ask, draft, change, submit }: AskProps) {
  const { header, question, options, isMultiple, isOpen } = ask;
  const { chosen, written } = draft;
  const toggle = (label: string) => {
    // A single choice replaces the typed text as well, just as typing clears the choice, so at
    // most one answer remains.
    if (!isMultiple) return change({ chosen: [label], written: "" });
    const others = chosen.filter((one) => one !== label);
    // A shorter list means that the label was chosen and is now taken out: with ["A", "B"], "A"
    // gives ["B"] and "C" gives ["A", "B", "C"].
    change({ ...draft, chosen: others.length < chosen.length ? others : [...chosen, label] });
  };
  return (
    <fieldset
      class="ask"
      dir="auto"
      onKeyDown={(event) => {
        // While an input method composes text, Enter and Escape belong to it.
        if (event.isComposing) return;
        if (event.key === "Enter") {
          // Or the message field, which gets the focus next, would take the key as well.
          event.preventDefault();
          submit();
        }
        if (event.key !== "Escape") return;
        // The first Escape only leaves the question. The next one stops the agent.
        event.stopPropagation();
        returnToComposer();
      }}
    >
      <legend>
        {header && (
          <span class="quiet-text">
            <bdi>{plainText(header)}</bdi>:{" "}
          </span>
        )}
        {plainText(question)}
      </legend>
      {options.map(({ label, description }) => (
        <label key={label} dir="auto">
          <input
            type={isMultiple ? "checkbox" : "radio"}
            name={name}
            checked={chosen.includes(label)}
            onChange={() => toggle(label)}
          />
          <span>
            {plainText(label)}
            {description && <span class="quiet-text"> {plainText(description)}</span>}
          </span>
        </label>
      ))}
      {isOpen && (
        <input
          type="text"
          value={written}
          dir="auto"
          autocomplete="off"
          aria-label={options.length > 0 ? "Another answer" : plainText(question)}
          placeholder={options.length > 0 ? "Another answer" : "Your answer"}
          onInput={({ currentTarget }) =>
            change({ chosen: isMultiple ? chosen : [], written: currentTarget.value })
          }
        />
      )}
    </fieldset>
  );
}
