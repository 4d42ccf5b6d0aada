// Plugins of two kinds: bundles of skills, commands and servers, which come from the organisation or a public
// repository, and programs that run inside the engine.
import { useState } from "preact/hooks";
import { Refusal } from "../../server/request.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import { list, record, text, texts } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { type OfferedPlugin, recallOffers } from "../organisation/hand-over.ts";
import { PluginChanges } from "../organisation/plugin-changes.tsx";
import { type OfferWay, PluginOffer, readReach } from "../organisation/plugin-offer.tsx";
import { Confirm, Field, Form, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask, useWatch } from "../tasks.ts";

/** Longest time for an installation, which reads a remote repository file by file. */
const INSTALL_LIMIT_MS = 180_000;

interface Installed {
  id: string;
  name: string;
  /**
   * One line made by `describe`, such as "skill notes, command /tidy".
   */
  brings: string;
}

interface Plugins {
  installed: Installed[];
  /**
   * `isOwn` marks the packages that can be removed here. The others get no button, only the words
   * "Set in a file".
   */
  engine: { spec: string; isOwn: boolean }[];
}

/**
 * Asks for both kinds at the same time. If either request fails, the whole list fails, and the
 * page shows that in place of both groups.
 */
async function readPlugins(server: SettingsClient, base: string): Promise<Plugins> {
  const [cloud, engine] = await Promise.all([
    server.read(`${base}/cloud-plugins`),
    server.read(`${base}/plugins`),
  ]);
  // The keys of this record aren't used: the id for a removal is the `pluginId` inside each value.
  const installed = Object.values(record(record(cloud).plugins)).map(record);
  return {
    installed: installed.map(({ pluginId, name, files }) => ({
      id: text(pluginId),
      name: text(name),
      brings: describe(list(files).map(readFile)),
    })),
    engine: list(record(engine).items)
      .map(record)
      .map(({ spec, source }) => ({ spec: text(spec), isOwn: source === "tidewell" })),
  };
}

/**
 * Returns kind and name of a file. A command has the name of its file, which differs from its title if that was taken.
 */
function readFile(file: unknown): [kind: string, name: string] {
  const { objectType, title, path } = record(file);
  // Takes the last part of the path without its ending: "commands/tidy-2.md" gives "/tidy-2", even
  // if the title is "tidy". For other kinds, or a path that doesn't end in .md, `command` is
  // undefined and the title is used.
  const [, command] = (objectType === "command" && /([^/]+)\.md$/.exec(text(path))) || [];
  return [text(objectType), command ? `/${command}` : text(title)];
}

/**
 * Shows the form for a repository above the installed plugins, the organisation's offers and the
 * engine's packages. The form stands outside of `Read`, so it is there even while the list is
 * missing. Offers that are installed already are filtered out by their id.
 */
function PluginList({ needs, base }: EntryProps) {
  const { server, memory } = needs;
  const plugins = useAnswer(() => readPlugins(server, base));
  // No plugin has a state that changes by itself, so the quicker pace is never asked for.
  useWatch(plugins.reload, false);
  // Removals and the organisation's offers share this task, so a Remove button can't be pressed
  // while another of these changes runs.
  const task = useTask(plugins.reload);
  return (
    <>
      <Group hint="A plugin brings skills, commands and MCP servers into this workspace.">
        <FromRepository server={server} base={base} done={plugins.reload} />
      </Group>
      <Problem of={task} server={server} />
      <Read answer={plugins} server={server}>
        {({ installed, engine }) => (
          <>
            <PluginChanges needs={needs} base={base} done={plugins.reload} />
            <Group title="Installed">
              <Items empty="None yet.">
                {installed.map(({ id, name, brings }) => (
                  <Item key={id} name={name} detail={brings}>
                    <Confirm
                      label="Remove"
                      sure="Remove with all it brought"
                      isDisabled={task.isBusy}
                      act={() =>
                        void task.run(() =>
                          server.change("DELETE", `${base}/cloud-plugins/${encodeURIComponent(id)}`),
                        )
                      }
                    />
                  </Item>
                ))}
              </Items>
            </Group>
            <Offers
              offers={recallOffers(memory).filter((offer) => !installed.some(({ id }) => id === offer.id))}
              server={server}
              base={base}
              task={task}
              done={plugins.reload}
            />
            <Group title="In the engine" hint="Packages that run inside the engine, in every workspace.">
              <Items empty="None.">
                {engine.map(({ spec, isOwn }) => (
                  <Item key={spec} name={spec} state={isOwn ? undefined : "Set in a file"}>
                    {isOwn && (
                      <Confirm
                        label="Remove"
                        sure="Remove it"
                        isDisabled={task.isBusy}
                        act={() =>
                          void task.run(() =>
                            server.change("DELETE", `${base}/plugins/${encodeURIComponent(spec)}`),
                          )
                        }
                      />
                    )}
                  </Item>
                ))}
              </Items>
            </Group>
          </>
        )}
      </Read>
    </>
  );
}

/**
 * Passes everything but the offers on to each `PluginOffer` unchanged.
 */
function Offers({ offers, ...way }: OfferWay & { offers: readonly OfferedPlugin[] }) {
  // Without this, the title would stand above an empty group.
  if (offers.length === 0) return null;
  return (
    <Group title="From your organisation">
      <Items empty="">
        {offers.map((offer) => (
          <PluginOffer
            key={offer.id}
            offer={offer}
            detail={describe(offer.brings)}
            action="Install"
            {...way}
          />
        ))}
      </Items>
    </Group>
  );
}

interface Preview {
  name: string;
  description: string;
  brings: string;
  /** What the plugin starts and calls, a line for each. */
  reach: string[];
  /**
   * Stands for the content that the person has seen. The installation sends it back, and the
   * server refuses with "plugin_changed" if the repository holds something else by then.
   */
  digest: string;
  warnings: string[];
}

interface RepositoryProps {
  server: SettingsClient;
  base: string;
  done: () => Promise<void>;
}

/** Installs a plugin from a repository. The person sees what it brings before anything is written. */
function FromRepository({ server, base, done }: RepositoryProps) {
  const [url, setUrl] = useState("");
  // Decides what the form's button does: without a preview it looks, with one it installs. So
  // nothing can be installed unseen.
  const [preview, setPreview] = useState<Preview>();
  /** Warnings about what the latest installation has left out. */
  const [leftOut, setLeftOut] = useState<string[]>([]);
  // Gets no reload, since looking changes nothing in the list. `install` calls `done` itself.
  const task = useTask();
  const path = `${base}/claude-plugins`;
  // Applies to the preview as well, because that reads the repository too. It comes to three
  // minutes.
  const limit = { limitMs: INSTALL_LIMIT_MS };
  const look = () =>
    task.run(async () => {
      // With `dryRun` the server only answers what the plugin would bring, and writes nothing.
      const answer = await server.change("POST", path, { url: url.trim(), dryRun: true }, limit);
      setPreview(readPreview(record(answer).preview));
    });
  // Takes the preview as an argument, so the digest sent is that of the plugin named on the
  // button.
  const install = async ({ digest }: Preview) => {
    const isInstalled = await task.run(async () => {
      const request = server.change("POST", path, { url: url.trim(), digest }, limit);
      const answer = await request.catch((error) => {
        // The plugin has changed since it was shown, so the next press shows the new one.
        if (error instanceof Refusal && error.code === "plugin_changed") setPreview(undefined);
        // Thrown again so that the task counts as failed and shows the reason. Otherwise the lines
        // below would clear the form as if all had gone well.
        throw error;
      });
      setLeftOut(texts(record(answer).warnings));
    });
    // After a failure the address stays. So does the preview, unless the plugin has changed, and
    // the same button can be pressed again.
    if (!isInstalled) return;
    // These are set one by one rather than through `change`, which would also wipe the warnings
    // that the installation has just left.
    setPreview(undefined);
    setUrl("");
    await done();
  };
  // A preview holds only for the address it was read from. If it outlived an edit, the button
  // would install under the new address with the digest of the old one.
  const change = (value: string) => {
    setUrl(value);
    setLeftOut([]);
    setPreview(undefined);
  };
  return (
    <>
      <Form
        action={preview ? `Install ${preview.name}` : "See what it brings"}
        isComplete={url.trim() !== ""}
        task={task}
        submit={() => void (preview ? install(preview) : look())}
      >
        <Field
          label="Address of a public repository"
          value={url}
          change={change}
          placeholder="https://github.com/owner/plugin"
        />
        {preview && (
          <div class="preview" role="status">
            <p>{preview.description}</p>
            <p>{preview.brings}</p>
            {preview.reach.map((line) => (
              <p key={line}>
                <code>{line}</code>
              </p>
            ))}
            {preview.warnings.map((warning) => (
              <p key={warning} class="failure">
                {warning}
              </p>
            ))}
          </div>
        )}
      </Form>
      {leftOut.map((warning) => (
        <p key={warning} class="failure" role="status">
          {warning}
        </p>
      ))}
      <Problem of={task} server={server} />
    </>
  );
}

/**
 * Turns the server's untyped answer into the fixed shape that the form shows.
 */
function readPreview(value: unknown): Preview {
  const { name, description, components, reach, digest, warnings } = record(value);
  const brings = list(components).map(record);
  return {
    name: text(name),
    description: text(description),
    brings: describe(brings.map((one) => [text(one.type), text(one.name)])),
    reach: readReach(reach),
    digest: text(digest),
    warnings: texts(warnings),
  };
}

/**
 * Kinds that need other words than the server's. A kind that isn't here is shown as it came.
 */
const KINDS = new Map([["mcp", "MCP server"]]);

/**
 * Joins the parts in their given order: "mcp" with "notes" and "skill" with "tidy" become "MCP
 * server notes, skill tidy". No parts give an empty text.
 */
function describe(parts: readonly (readonly [kind: string, name: string])[]): string {
  return parts.map(([kind, name]) => `${KINDS.get(kind) ?? kind} ${name}`).join(", ");
}

export const pluginsEntry: Entry = { id: "plugins", title: "Plugins", View: PluginList };
