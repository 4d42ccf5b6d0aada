// Skills and commands: texts of the workspace that tell the agent how to do something. Both are edited in the same way.
import { useState } from "preact/hooks";
import { recallJson } from "../../model/memory.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import { list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { Confirm, Field, Form, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask, useWatch } from "../tasks.ts";

interface Kind {
  /**
   * Also the part of the server's path under which these documents are read, written and deleted,
   * and part of the key for drafts.
   */
  id: "skills" | "commands";
  title: string;
  hint: string;
  /** Name of the field in which the server takes the text. */
  content: "content" | "template";
}

interface Document {
  name: string;
  description: string;
  /** Why the document can't be changed here, if that is so. */
  fixed?: string | undefined;
  /**
   * Empty for skills that come from the list; `readDocument` fills it in.
   */
  content: string;
  /** Further fields of a command, which are written back unchanged. */
  more: Record<string, unknown>;
}

const KINDS: Record<Kind["id"], Kind> = {
  skills: {
    id: "skills",
    title: "Skills",
    hint: "Instructions for work that repeats itself. The agent takes them up when they fit.",
    content: "content",
  },
  commands: {
    id: "commands",
    title: "Commands",
    hint: 'Prompts under a short name: "/name" in a message sends the whole text. $ARGUMENTS stands for what follows.',
    content: "template",
  },
};

/**
 * Both the words shown beside a document and the mark by which `readDocument` recognises one that
 * doesn't belong to the workspace.
 */
const EVERYWHERE = "In every workspace";

/**
 * Brings skills and commands into one shape. A global scope comes before an error when `fixed` is
 * chosen, so an unreadable global document still counts as global.
 */
async function readDocuments(server: SettingsClient, base: string, { id }: Kind): Promise<Document[]> {
  const query = id === "skills" ? "?includeGlobal=true" : "";
  const { items } = record(await server.read(`${base}/${id}${query}`));
  return list(items)
    .map(record)
    .map(({ name, description, scope, template, error, agent, model, subtask }) => ({
      name: text(name),
      description: text(description),
      fixed: scope === "global" ? EVERYWHERE : error ? "Can't be read" : undefined,
      content: text(template),
      more: { agent, model, subtask },
    }));
}

/** Reads the present document with its whole text. Returns undefined if the workspace has none of this name. */
async function readDocument(
  server: SettingsClient,
  base: string,
  kind: Kind,
  name: string,
): Promise<Document | undefined> {
  const all = await readDocuments(server, base, kind);
  // Passes over global documents, so one of the same name is neither opened in place of the
  // workspace's own nor in the way of a new one.
  const found = all.find((one) => one.name === name && one.fixed !== EVERYWHERE);
  // The list of skills comes without their texts.
  if (!found || kind.id === "commands") return found;
  const { content } = record(await server.read(`${base}/skills/${encodeURIComponent(name)}`));
  return { ...found, content: text(content) };
}

/**
 * What the editor holds, and what is kept as JSON between visits, so each field must survive that.
 */
interface Edited extends Document {
  isNew: boolean;
  /** Text of the document when it was opened. */
  before?: string;
}

/**
 * Has no `before`, which makes `save` treat any document found under the chosen name as a
 * conflict.
 */
const NEW: Edited = { name: "", description: "", content: "", more: {}, isNew: true };

/**
 * Called once per kind while the module loads. Calling it during a render would make a new
 * component type each time, and the page would lose its state.
 */
function documentsView(kind: Kind) {
  return function Documents({ needs: { server, memory }, base }: EntryProps) {
    const documents = useAnswer(() => readDocuments(server, base, kind));
    // Goes on while the editor is open, but touches only the list, never the draft in `open`.
    useWatch(documents.reload, false);
    // Keep what is half written, so that it is there when the person comes back.
    const kept = `editor:${base}/${kind.id}`;
    // Reads the memory on the first render only. That suffices for a change of workspace, because
    // the settings page gives each View a key with the workspace's id and so mounts it anew.
    const [open, setOpen] = useState(() => recallJson<Edited>(memory, kept));
    // Changes the state and the memory together. `edit` and "Write one" call `setOpen` alone, so a
    // document that was opened but not changed leaves no draft behind.
    const write = (edited: Edited | undefined) => {
      setOpen(edited);
      memory.keep(kept, edited ? JSON.stringify(edited) : "");
    };
    const task = useTask();
    const edit = ({ name }: Document) =>
      task.run(async () => {
        // Reads again instead of using the row of the list, which may be out of date and lacks the
        // text of a skill.
        const found = await readDocument(server, base, kind, name);
        if (!found) throw new Error(`${name} was removed meanwhile.`);
        setOpen({ ...found, before: found.content, isNew: false });
      });
    const remove = ({ name }: Document) =>
      task.run(async () => {
        await server.change("DELETE", `${base}/${kind.id}/${encodeURIComponent(name)}`);
        await documents.reload();
      });
    if (open) {
      const close = async () => {
        // Drops the draft first, which brings back the list at once; the reload then shows what
        // was saved. Cancel takes the same way, so it discards the draft, too.
        write(undefined);
        await documents.reload();
      };
      return (
        <Editor
          kind={kind}
          document={open}
          write={write}
          server={server}
          base={base}
          close={() => void close()}
        />
      );
    }
    return (
      <Group hint={kind.hint}>
        <div class="buttons">
          <button type="button" class="primary" onClick={() => setOpen(NEW)}>
            Write one
          </button>
        </div>
        <Problem of={task} server={server} />
        <Read answer={documents} server={server}>
          {(all) => (
            <Items empty="None yet.">
              {all.map((one) => (
                <Item key={one.name} name={one.name} detail={one.description} state={one.fixed}>
                  {!one.fixed && (
                    <>
                      <button type="button" onClick={() => void edit(one)}>
                        Open
                      </button>
                      <Confirm label="Delete" sure="Delete for good" act={() => void remove(one)} />
                    </>
                  )}
                </Item>
              ))}
            </Items>
          )}
        </Read>
      </Group>
    );
  };
}

const TAKEN = "There is one of this name already. Take another name, or open that one.";
const CHANGED =
  "Its text was changed elsewhere meanwhile. Copy yours, then press Cancel and open it once more.";

interface EditorProps {
  kind: Kind;
  document: Edited;
  write: (document: Edited) => void;
  server: SettingsClient;
  base: string;
  close: () => void;
}

function Editor({ kind, document, write, server, base, close }: EditorProps) {
  const { name, description, content, isNew } = document;
  // Spreads the whole document, so `before`, `more` and `isNew` outlast every keystroke. The
  // editor has no copy of its own: each change goes up through `write`.
  const change = (changed: Partial<Edited>) => write({ ...document, ...changed });
  const task = useTask();
  const save = () => {
    // The text goes under the kind's own field: `content` for a skill, `template` for a command.
    // The name is trimmed here, so " weekly-report " is looked up and saved as "weekly-report";
    // the text keeps its spaces.
    const texts = { name: name.trim(), description: description.trim(), [kind.content]: content };
    // `texts` comes last, so the edited fields win over anything in `more`.
    const body = kind.id === "commands" ? { ...document.more, ...texts } : texts;
    return task.run(async () => {
      // Check for changes before writing, as the agent writes these documents, too.
      const found = await readDocument(server, base, kind, texts.name);
      // If the text was "A" on opening, finding "A" lets the save go on and finding "B" stops it.
      // For a new document `before` is undefined, so whatever is found stops it. If nothing is
      // found, as when the document was removed meanwhile, it is written again.
      if (found && found.content !== document.before) throw new Error(isNew ? TAKEN : CHANGED);
      await server.change("POST", `${base}/${kind.id}`, body);
      // Only reached when the write succeeded. After a failure the editor stays open with the
      // draft, and `Problem` shows why.
      close();
    });
  };
  return (
    <Group>
      <Form
        action="Save"
        isComplete={Boolean(name.trim() && content.trim())}
        task={task}
        submit={() => void save()}
      >
        {isNew && (
          <Field
            label="Name"
            value={name}
            change={(value) => change({ name: value })}
            placeholder="weekly-report"
          />
        )}
        {/* An existing skill has its description at the beginning of its text. */}
        {(isNew || kind.id === "commands") && (
          <Field
            label="What it is for"
            value={description}
            change={(value) => change({ description: value })}
          />
        )}
        <Field label="Text" value={content} change={(value) => change({ content: value })} rows={16} />
      </Form>
      <Problem of={task} server={server} />
      <div class="buttons">
        <button type="button" onClick={close}>
          Cancel
        </button>
      </div>
    </Group>
  );
}

const entryOf = (kind: Kind): Entry => ({ id: kind.id, title: kind.title, View: documentsView(kind) });

export const skillsEntry = entryOf(KINDS.skills);
export const commandsEntry = entryOf(KINDS.commands);
