// The ways into an organisation: its link, its document, or the three things that the document holds.
import { useState } from "preact/hooks";
import type { SettingsNeeds } from "../entry.ts";
import { Field, Form, Group, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";
import { type HandOver, readHandOver } from "./hand-over.ts";

interface Props {
  needs: SettingsNeeds;
  /**
   * Takes the same shape from a document and from typed values, so both ways end in the same
   * sign-in.
   */
  enter: (handOver: HandOver) => Promise<void>;
}

export function SignInForms({ needs, enter }: Props) {
  return (
    <>
      {needs.links && <LinkForm needs={needs} />}
      <DocumentForm
        needs={needs}
        enter={enter}
        title="With a document"
        hint="Paste what your organisation has handed out."
      />
      <TokenForm needs={needs} enter={enter} />
    </>
  );
}

/** Takes an organisation's link. The person then sees whom it is from and decides, as with a link opened elsewhere. */
function LinkForm({ needs }: Pick<Props, "needs">) {
  const [link, setLink] = useState("");
  const task = useTask();
  // Trimmed here and not while typing, as a copied link often brings spaces or a line break with
  // it.
  const open = () => task.run(async () => needs.links?.open(link.trim()));
  return (
    <Group title="With a link" hint="It sets up this app for the organisation.">
      <Form action="Open" isComplete={link.trim() !== ""} task={task} submit={() => void open()}>
        <Field label="Link" value={link} change={setLink} placeholder="tidewell://connect?…" />
      </Form>
    </Group>
  );
}

/**
 * Title and hint come from outside, so that the same form can serve in other places with other
 * words.
 */
export function DocumentForm({ needs, enter, title, hint }: Props & { title: string; hint: string }) {
  const [document, setDocument] = useState("");
  const task = useTask();
  const submit = () =>
    task.run(async () => {
      // Reading happens inside the task, so an error from it is treated like one from the sign-in
      // itself.
      await enter(readHandOver(document));
      // Reached only after success. After a failure the text stays, so that the person can correct
      // it or try again.
      setDocument("");
    });
  return (
    <Group title={title} hint={hint}>
      <Form action="Sign in" isComplete={document.trim() !== ""} task={task} submit={() => void submit()}>
        <Field label="Document" value={document} change={setDocument} rows={4} placeholder="{ … }" />
      </Form>
      <Problem of={task} server={needs.server} />
    </Group>
  );
}

function TokenForm({ needs, enter }: Props) {
  const [baseUrl, setBaseUrl] = useState("");
  const [orgId, setOrgId] = useState("");
  const [token, setToken] = useState("");
  const task = useTask();
  // Built anew on each render. The button and the request use the same trimmed values, so a field
  // with nothing but spaces counts as empty and keeps the form incomplete.
  const session = { baseUrl: baseUrl.trim(), orgId: orgId.trim(), token: token.trim() };
  const submit = () =>
    task.run(async () => {
      if (!/^https?:\/\//i.test(session.baseUrl)) throw new Error("Write the whole address, with https://.");
      // Three typed values carry no plugins and no runner, so this way brings neither offers nor
      // Automations.
      await enter({ session, plugins: [] });
    });
  return (
    <Group title="With address and token">
      <Form
        action="Sign in"
        isComplete={Object.values(session).every(Boolean)}
        task={task}
        submit={() => void submit()}
      >
        <Field label="Address" value={baseUrl} change={setBaseUrl} placeholder="https://cloud.example.org" />
        <Field label="Organisation's id" value={orgId} change={setOrgId} />
        <Field label="Token" value={token} change={setToken} isSecret />
      </Form>
      <Problem of={task} server={needs.server} />
    </Group>
  );
}
