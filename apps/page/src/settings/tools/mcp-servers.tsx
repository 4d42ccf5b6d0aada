// MCP servers of the workspace: tools that the agent gets from programs on this computer and services on the internet.
import { useState } from "preact/hooks";
import type { SettingsClient } from "../../server/settings-client.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Confirm, Field, Form, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { type Task, useAnswer, useTask, useWatch } from "../tasks.ts";
import { readCommand } from "./mcp-command.ts";
import { openSignIn, unlessRefused, useEngineSignIn } from "./mcp-sign-in.ts";
import { isOrganisationEntry } from "./organisation-entries.ts";
import { type McpServer, readServers, STATES } from "./read-servers.ts";

/** Code of a refusal which means that only the engine can sign in at this address. */
const UNMANAGEABLE = "managed_mcp_url_not_allowed";

/**
 * The message for an unfinished sign-in in mcp-sign-in.ts says "as said above" and means this
 * hint, so the two have to stay in step.
 */
const HINT =
  'A server gives the agent tools of its own. They can be used in this workspace. One that wants a key is written into ~/.config/opencode/opencode.jsonc instead, with the key in its "headers".';

/**
 * Only these states leave the watch at its ordinary pace. A server that has failed or needs a
 * sign-in counts as waiting, because that can change without a press here.
 */
const SETTLED = new Set<McpServer["state"]>(["connected", "disabled", "denied"]);

/** Leaves out the organisation's connections, which have a page of their own. */
async function readOwnServers(server: SettingsClient, base: string): Promise<McpServer[]> {
  return (await readServers(server, base)).filter(({ name }) => !isOrganisationEntry(name));
}

/**
 * Holds the list and the state that its rows share. All rows run their changes through one task,
 * so a change to one server disables the buttons of the others too. Adding has a task of its own,
 * whose failure is shown beneath its form and not above the list.
 */
function McpServers({ needs, base }: EntryProps) {
  const { server } = needs;
  const servers = useAnswer(() => readOwnServers(server, base));
  const task = useTask(servers.reload);
  const adding = useTask();
  // The engine's own status stays "needs_auth" while the person signs in. So the row with this
  // name is shown as "connecting" instead, but only until the list reports some other state for
  // it.
  const signIn = useEngineSignIn(needs, base, servers.reload);
  // Look more often while something is under way: a sign-in ends in another window, and a connection on another
  // computer.
  const isWaiting = servers.value?.some(({ state }) => !SETTLED.has(state)) ?? false;
  // A running addition quickens the watch as well, even if every server in the list is settled.
  useWatch(servers.reload, isWaiting || adding.isBusy);
  return (
    <>
      <Group hint={HINT}>
        <AddServer needs={needs} base={base} task={adding} done={servers.reload} />
      </Group>
      <Problem of={task} server={server} />
      <Problem of={{ ...task, failure: signIn.failure }} server={server} />
      <Read answer={servers} server={server}>
        {(all) => (
          <Items empty="No servers yet.">
            {all.map((one) => (
              <ServerItem
                key={one.name}
                one={
                  one.name === signIn.name && one.state === "needs_auth"
                    ? { ...one, state: "connecting" }
                    : one
                }
                signInWithEngine={() => signIn.begin(one.name)}
                needs={needs}
                base={base}
                change={task.run}
                isBusy={task.isBusy}
              />
            ))}
          </Items>
        )}
      </Read>
    </>
  );
}

interface ItemProps {
  one: McpServer;
  needs: SettingsNeeds;
  base: string;
  change: (act: () => Promise<unknown>) => Promise<boolean>;
  isBusy: boolean;
  /**
   * Starts the engine's sign-in and returns at once. Its progress and failure are kept apart from
   * the shared task, so `isBusy` says nothing about it.
   */
  signInWithEngine: () => void;
}

/**
 * Shows one server with the actions that its state allows. Apart from the engine's sign-in, each
 * action is a request that goes through `change`.
 */
function ServerItem({ one, needs, base, change, isBusy, signInWithEngine }: ItemProps) {
  const { name, place, isEnabled, isFromFile, isManaged, isSignedIn, signsInApart, state, error } = one;
  const { server } = needs;
  // The name is one segment of the path, so a name such as "a/b" has to become "a%2Fb".
  const path = `${base}/mcp/${encodeURIComponent(name)}`;
  // "connecting" keeps the button there, so that a person who has closed the browser page can
  // begin again. The new attempt then cancels the request of the earlier one.
  const wantsSignIn = state === "needs_auth" || state === "reconnect_required" || state === "connecting";
  const isBroken = state === "failed" || state === "closed";
  // This also decides whether the error is shown: a server that is connected, pending or switched
  // off shows its place alone, even if an error text came with it.
  const isBad = wantsSignIn || isBroken || state === "denied" || state === "needs_client_registration";
  const signIn = () => {
    if (isManaged) {
      return change(async () => openSignIn(needs, await server.change("POST", `${path}/managed/connect`)));
    }
    // The engine's sign-in under this name serves this workspace too, so no managed one is tried.
    if (!signsInApart) return signInWithEngine();
    return change(async () => {
      // Only a refusal with this code comes back as undefined and lets the engine try. Other
      // failures are thrown, and the shared task reports them.
      const start = await unlessRefused(server.change("POST", `${path}/managed`), UNMANAGEABLE);
      if (start) return openSignIn(needs, start);
      signInWithEngine();
    });
  };
  return (
    <Item
      name={name}
      detail={error && isBad ? `${place}\n${error}` : place}
      state={STATES[state]}
      isBad={isBad}
    >
      {wantsSignIn && (
        <button type="button" class="primary" disabled={isBusy} onClick={() => void signIn()}>
          Sign in
        </button>
      )}
      {isSignedIn && state === "connected" && (
        <Confirm
          label="Sign out"
          sure="Sign out"
          isDisabled={isBusy}
          act={() => void change(() => server.change("DELETE", `${path}/auth`))}
        />
      )}
      <button
        type="button"
        disabled={isBusy}
        onClick={() => void change(() => server.change("POST", `${path}/enabled`, { enabled: !isEnabled }))}
      >
        {isEnabled ? "Switch off" : "Switch on"}
      </button>
      {isFromFile ? (
        <span class="quiet-text">Set in a file</span>
      ) : (
        <Confirm
          label="Remove"
          sure="Remove it"
          isDisabled={isBusy}
          act={() => void change(() => server.change("DELETE", path))}
        />
      )}
    </Item>
  );
}

interface AddProps {
  needs: SettingsNeeds;
  base: string;
  /**
   * Belongs to the parent, which watches the list more closely while this is busy.
   */
  task: Task;
  done: () => Promise<void>;
}

function AddServer({ needs, base, task, done }: AddProps) {
  const { server } = needs;
  const [name, setName] = useState("");
  const [place, setPlace] = useState("");
  const [hasSignIn, setSignIn] = useState(false);
  const isRemote = /^https?:\/\//i.test(place.trim());
  const write = async () => {
    // Reads the list afresh, since the one on the page may be older than a server added elsewhere.
    const all = await readOwnServers(server, base);
    if (all.some((one) => one.name === name.trim())) {
      throw new Error(
        `There is a server called ${name.trim()} already. Take another name, or remove that one.`,
      );
    }
    // The tick survives when the address is replaced by a command, because only the checkbox
    // disappears. So both are asked.
    if (isRemote && hasSignIn) {
      const body = { name: name.trim(), url: place.trim() };
      const adding = server.change("POST", `${base}/mcp/managed`, body);
      // If the server can't be reached, the engine tells why.
      const start = await unlessRefused(adding, UNMANAGEABLE, "managed_mcp_connection_failed");
      // The managed request has created the server by now, so the plain one below must not follow.
      if (start) return openSignIn(needs, start);
    }
    // readCommand throws on a line it can't take, before anything is sent. "A=1 npx -y notes"
    // gives the command npx, -y, notes and the environment A with "1".
    const config = isRemote
      ? { type: "remote", url: place.trim() }
      : { type: "local", ...readCommand(place) };
    await server.change("POST", `${base}/mcp`, { name: name.trim(), config });
  };
  const add = () =>
    task.run(async () => {
      // The list is read again after a failure too, since opening the sign-in page can fail when
      // the server is already added. The fields are emptied only after success, so that the person
      // can correct what they typed.
      await write().finally(done);
      setName("");
      setPlace("");
      setSignIn(false);
    });
  return (
    <>
      <Form
        action="Add"
        isComplete={Boolean(name.trim() && place.trim())}
        task={task}
        submit={() => void add()}
      >
        <Field label="Name" value={name} change={setName} placeholder="notes" />
        <Field
          label="Address or command"
          value={place}
          change={setPlace}
          placeholder="https://example.org/mcp"
        />
        {isRemote && (
          <label class="check">
            <input
              type="checkbox"
              checked={hasSignIn}
              onChange={({ currentTarget }) => setSignIn(currentTarget.checked)}
            />
            It needs a sign-in
          </label>
        )}
      </Form>
      <Problem of={task} server={server} />
    </>
  );
}

export const mcpEntry: Entry = { id: "mcp", title: "MCP servers", View: McpServers };
