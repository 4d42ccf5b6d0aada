// Parts of which the pages of the settings are made.
import { type ComponentChildren, toChildArray } from "preact";
import { useId, useState } from "preact/hooks";
import { plainText } from "../cards/plain-text.ts";
import { SureButton } from "../cards/sure-button.tsx";
import { HostTokenMissing, type SettingsClient } from "../server/settings-client.ts";
import { explainRefusal } from "./refusal-words.ts";
import type { Answer, Task } from "./tasks.ts";

interface GroupProps {
  title?: string;
  hint?: ComponentChildren;
  children?: ComponentChildren;
}

export function Group({ title, hint, children }: GroupProps) {
  return (
    <section class="group">
      {title && <h3>{title}</h3>}
      {hint && <p class="hint">{hint}</p>}
      {children}
    </section>
  );
}

interface ItemProps {
  name: string;
  detail?: string | undefined;
  /** The state of the thing, in a word or two. */
  state?: string | undefined;
  isBad?: boolean;
  children?: ComponentChildren;
}

/**
 * toChildArray drops null, undefined and booleans. A list whose children are all conditions that
 * came out false therefore counts as empty and shows the hint instead of a bare list.
 */
export function Items({ empty, children }: { empty: string; children: ComponentChildren }) {
  return toChildArray(children).length > 0 ? <ul class="items">{children}</ul> : <p class="hint">{empty}</p>;
}

/**
 * The direction of name and detail follows their own text, so a right-to-left name reads properly
 * in a left-to-right page. Children that come out as false leave no empty row of buttons behind.
 */
export function Item({ name, detail, state, isBad, children }: ItemProps) {
  return (
    <li class="item">
      <div class="item-text">
        <strong dir="auto">{plainText(name)}</strong>
        {detail && <span dir="auto">{plainText(detail)}</span>}
      </div>
      {state && <span class={isBad ? "item-state bad" : "item-state"}>{state}</span>}
      {children && <div class="buttons">{children}</div>}
    </li>
  );
}

interface FieldProps {
  label: string;
  value: string;
  change: (value: string) => void;
  placeholder?: string;
  /** Set for text that nobody else may read. */
  isSecret?: boolean;
  rows?: number;
}

/**
 * The caller owns the text: the field shows `value` and reports each input through `change`. If
 * `rows` is set it wins over `isSecret`, as a textarea has no masked form.
 */
export function Field({ label, value, change, placeholder, isSecret, rows }: FieldProps) {
  const id = useId();
  // Spread into all three kinds of input, so that the label's `for` finds whichever is drawn.
  // Spelling marks and remembered entries would only disturb keys, paths and names.
  const shared = { id, value, placeholder, spellcheck: false, autocomplete: "off" };
  const onInput = (event: { currentTarget: { value: string } }) => change(event.currentTarget.value);
  return (
    <div class="field">
      <label for={id}>{label}</label>
      {rows ? (
        <textarea {...shared} rows={rows} onInput={onInput} />
      ) : isSecret ? (
        <input {...shared} type="password" onInput={onInput} />
      ) : (
        <input {...shared} type="text" onInput={onInput} />
      )}
    </div>
  );
}

interface FormProps {
  /** Text of the button. */
  action: string;
  isComplete: boolean;
  task: Task;
  submit: () => void;
  children: ComponentChildren;
}

export function Form({ action, isComplete, task, submit, children }: FormProps) {
  return (
    <form
      class="fields"
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load the page anew, losing what
        // was typed.
        event.preventDefault();
        // Repeats the condition of the button, so that `submit` doesn't rest on the button's state
        // alone: a second submission while the task runs does nothing.
        if (isComplete && !task.isBusy) submit();
      }}
    >
      {children}
      <button type="submit" class="primary" disabled={!isComplete || task.isBusy}>
        {task.isBusy && <span class="working-dot" aria-hidden="true" />}
        {action}
      </button>
    </form>
  );
}

interface ConfirmProps {
  label: string;
  /** Text of the button once it has been pressed. */
  sure: string;
  act: () => void;
  isDisabled?: boolean;
}

/** A button that asks once more, in its own place. */
export function Confirm({ label, sure, act, isDisabled }: ConfirmProps) {
  const [isAsking, setAsking] = useState(false);
  if (isAsking) {
    // Goes back to the first step before acting, so the next use asks again, however `act` turns
    // out.
    const confirm = () => {
      setAsking(false);
      act();
    };
    return <SureButton label={sure} act={confirm} leave={() => setAsking(false)} />;
  }
  return (
    <button type="button" disabled={isDisabled} onClick={() => setAsking(true)}>
      {label}
    </button>
  );
}

/** Shows what went wrong, if anything. If the host's token is missing, asks for it and then tries the same again. */
export function Problem({
  of: { failure, again },
  server,
}: {
  /**
   * Takes only the two members that it uses, so that Read can hand over a pair made from an answer
   * where others pass a whole task.
   */
  of: Pick<Task, "failure" | "again">;
  server: SettingsClient;
}) {
  if (failure === undefined) return null;
  // The token form takes the place of the error message. Its `done` calls `again`, which repeats
  // the very step that failed for want of the token.
  if (failure instanceof HostTokenMissing) {
    return <HostTokenForm server={server} wasRefused={failure.wasRefused} done={() => void again()} />;
  }
  return (
    <p class="failure" role="alert">
      {plainText(explainRefusal(failure))}
    </p>
  );
}

/** Shows an answer with `children` once it has been read, and until then that it is being read, or what went wrong. */
export function Read<Value>({
  answer,
  server,
  children,
}: {
  answer: Answer<Value>;
  server: SettingsClient;
  children: (value: Value) => ComponentChildren;
}) {
  // A value counts as read unless it is undefined, so null or an empty list is handed to
  // `children`. If there is a value and a failure, both show: the message above, the value below.
  // "Reading" appears only while there is neither.
  const { value, failure, reload } = answer;
  // Gives reload the shape of a task's `again`. The `true` doesn't say that the reading worked;
  // whether it did shows in the answer's `failure`.
  const again = async () => {
    await reload();
    return true;
  };
  return (
    <>
      <Problem of={{ failure, again }} server={server} />
      {value !== undefined ? children(value) : failure === undefined && <Reading />}
    </>
  );
}

function Reading() {
  return (
    <p class="hint" role="status">
      <span class="working-dot" aria-hidden="true" /> Reading
    </p>
  );
}

interface HostTokenProps {
  server: SettingsClient;
  wasRefused: boolean;
  done: () => void;
}

function HostTokenForm({ server, wasRefused, done }: HostTokenProps) {
  const [token, setToken] = useState("");
  return (
    <form
      class="host-token"
      onSubmit={(event) => {
        event.preventDefault();
        // The client must have the token before `done` runs, because `done` repeats the refused
        // request. The field is emptied in between, so the token doesn't linger in this form's
        // state. Blanks around a pasted token are cut off.
        server.useHostToken(token.trim());
        setToken("");
        done();
      }}
    >
      <p class={wasRefused ? "failure" : "hint"}>
        {wasRefused ? "The server doesn't accept this host token." : "Only the server's host may do this."}{" "}
        The server printed the token when it started. This page forgets it when it is closed.
      </p>
      <div class="line-form">
        <input
          type="password"
          value={token}
          autocomplete="off"
          aria-label="Host token"
          placeholder="Host token"
          onInput={({ currentTarget }) => setToken(currentTarget.value)}
        />
        <button type="submit" class="primary" disabled={!token.trim()}>
          Go on
        </button>
      </div>
    </form>
  );
}
