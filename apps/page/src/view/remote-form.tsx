// Adds a workspace of another computer, by the address of its server and an access token.
import { useState } from "preact/hooks";
import type { Workbench } from "../model/workbench.ts";

interface Props {
  workbench: Workbench;
  onDone: () => void;
}

/** The latest input. The form disappears while the other server is asked, and shows the input again after a failure. */
let last = { address: "", token: "", folder: "" };

/**
 * Takes its first state from `last`, so a form that is drawn anew after a failure is filled in and
 * unfolded, while one after a success is empty and folded.
 */
export function RemoteForm({ workbench, onDone }: Props) {
  const [fields, setFields] = useState(last);
  const change = (name: keyof typeof last) => (event: { currentTarget: { value: string } }) => {
    // Read before setFields, as the browser clears currentTarget once the event is over and the
    // function given to setFields may run later.
    const { value } = event.currentTarget;
    setFields((before) => ({ ...before, [name]: value }));
  };
  const address = fields.address.trim();
  const submit = async () => {
    // An address of spaces only counts as none.
    if (!address) return;
    onDone();
    // Must come before the wait: by the time the answer is there, this form may be gone, and only
    // `last` outlives it.
    last = fields;
    if (!(await workbench.workspaces.addRemote(fields))) return;
    // Reached only after a success. Clears `last` for the next form and the fields for this one,
    // should it still be on the page.
    last = { address: "", token: "", folder: "" };
    setFields(last);
  };
  return (
    <details class="remote-form" open={last.address !== ""}>
      <summary>Add one on another computer</summary>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <input
          value={fields.address}
          onInput={change("address")}
          aria-label="Address of the other computer's server"
          placeholder="http://computer:8787"
          spellcheck={false}
        />
        <input
          type="password"
          value={fields.token}
          onInput={change("token")}
          aria-label="Access token of that server"
          placeholder="Its access token"
          autocomplete="off"
        />
        <input
          value={fields.folder}
          onInput={change("folder")}
          aria-label="Path of the folder there"
          placeholder="Folder there, if not the open one"
          spellcheck={false}
        />
        <button type="submit" disabled={!address}>
          Add
        </button>
      </form>
    </details>
  );
}
