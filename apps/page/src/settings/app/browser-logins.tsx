// Copies sign-ins from the person's own browser into the built-in one, for the sites that they choose and as long as
// they want it.
import { useState } from "preact/hooks";
import type { DesktopBridge } from "../../host/bridge.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, number, record, text, texts } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { type Task, useAnswer, useTask, useWatch } from "../tasks.ts";

type Logins = DesktopBridge["browserLogins"];

const STATES = new Map([
  ["paused", "Paused"],
  ["policy_off", "Switched off"],
  ["syncing", "Bringing them over"],
  ["synced", "Up to date"],
  ["error", "Not up to date"],
]);

const ERRORS = new Map([
  ["source_missing", "The browser's profile is gone."],
  ["key_denied", "The system refused the key to the browser's sign-ins."],
  ["key_unavailable", "The key to the browser's sign-ins can't be had here."],
  ["source_busy", "The browser was changing its sign-ins all the time. Try again in a moment."],
  ["unsupported_encryption", "This browser seals its sign-ins so that no other program can read them."],
  ["incomplete_source", "Some of the browser's sign-ins could not be read."],
  ["target_write_failed", "Some sign-ins could not be written."],
  ["target_remove_failed", "Some sign-ins could not be removed. Try again."],
]);
const UNKNOWN_ERROR = "The browser's sign-ins could not be read.";

/** Explains missing sign-ins of Firefox, which writes only lasting cookies into the file that is read. */
function LeftBehind({ source }: { source: unknown }) {
  if (record(source).browser !== "firefox") return null;
  return (
    <p class="hint">
      A sign-in that ends when Firefox closes can't be brought over. If one is missing, sign in there again
      with “Remember me”, or sign in in the built-in browser.
    </p>
  );
}

const time = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

function BrowserLogins({ needs: { desktop, server } }: EntryProps) {
  const state = useAnswer(async () => record(await desktop?.browserLogins.state()));
  useWatch(state.reload, state.value?.status === "syncing");
  const task = useTask();
  if (!desktop) return null;
  const logins = desktop.browserLogins;
  const change = (act: () => Promise<unknown>) => task.run(() => act().finally(state.reload));
  return (
    <>
      <Read answer={state} server={server}>
        {(found) => (
          <>
            {found.policyAllowed === false && (
              <p class="hint">Your organisation doesn't allow this. If you have left it, restart the app.</p>
            )}
            {found.configured === true ? (
              <Enrolled state={found} logins={logins} change={change} task={task} />
            ) : (
              found.policyAllowed !== false && <SetUp logins={logins} server={server} done={state.reload} />
            )}
          </>
        )}
      </Read>
      <Problem of={task} server={server} />
    </>
  );
}

interface EnrolledProps {
  state: Record<string, unknown>;
  logins: Logins;
  change: (act: () => Promise<unknown>) => Promise<boolean>;
  task: Task;
}

function Enrolled({ state, logins, change, task: { isBusy } }: EnrolledProps) {
  const { status, source, selectedSites, lastSyncedAt, errorCode, active, managedCookieCount } = state;
  const isEmpty = status === "synced" && managedCookieCount === 0;
  const { label, profile } = record(source);
  const synced =
    number(lastSyncedAt) > 0 && !isEmpty
      ? `Last brought over ${time.format(number(lastSyncedAt))}`
      : undefined;
  return (
    <>
      <Items empty="">
        <Item
          name={`${text(label)}, ${text(profile)}`}
          detail={text(errorCode) ? (ERRORS.get(text(errorCode)) ?? UNKNOWN_ERROR) : synced}
          state={isEmpty ? "Nothing to bring over" : (STATES.get(text(status)) ?? text(status))}
          isBad={status === "error"}
        >
          {active === true ? (
            <>
              <button type="button" disabled={isBusy} onClick={() => void change(() => logins.syncNow())}>
                Bring over now
              </button>
              <button type="button" disabled={isBusy} onClick={() => void change(() => logins.pause())}>
                Pause
              </button>
            </>
          ) : (
            state.policyAllowed !== false && (
              <button
                type="button"
                class="primary"
                disabled={isBusy}
                onClick={() => void change(() => logins.resume())}
              >
                Go on
              </button>
            )
          )}
          <Confirm
            label="Forget"
            sure="Remove what was brought over"
            isDisabled={isBusy}
            act={() => void change(() => logins.disconnect({ forgetSynced: true }))}
          />
        </Item>
      </Items>
      <LeftBehind source={source} />
      <Group title="Sites">
        <Items empty="None.">
          {texts(selectedSites).map((site) => (
            <Item key={site} name={site}>
              <Confirm
                label="Stop"
                sure="Remove what was brought over"
                isDisabled={isBusy}
                act={() => void change(() => logins.stopSite(site))}
              />
            </Item>
          ))}
        </Items>
      </Group>
    </>
  );
}

interface SetUpProps {
  logins: Logins;
  server: SettingsClient;
  done: () => Promise<void>;
}

interface Site {
  site: string;
  isChosen: boolean;
}

function SetUp({ logins, server, done }: SetUpProps) {
  const [profiles, setProfiles] = useState<Record<string, unknown>[]>();
  const [preview, setPreview] = useState<{ id: string; source: unknown; sites: readonly Site[] }>();
  const task = useTask();
  const find = () =>
    task.run(async () => setProfiles(list(record(await logins.sources()).profiles).map(record)));
  const choose = (sourceId: unknown) =>
    task.run(async () => {
      const { previewId, source, sites } = record(await logins.preview({ sourceId }));
      const found = list(sites).map(record);
      const shown = found.map(({ site, preselected }) => ({
        site: text(site),
        isChosen: preselected === true,
      }));
      setPreview({ id: text(previewId), source, sites: shown });
    });
  const begin = ({ id, sites }: { id: string; sites: readonly Site[] }) =>
    task.run(async () => {
      const chosen = sites.filter(({ isChosen }) => isChosen).map(({ site }) => site);
      await logins.configure({ previewId: id, sites: chosen }).finally(() => setPreview(undefined));
      await done();
    });
  const toggle = (wanted: string) =>
    preview &&
    setPreview({
      ...preview,
      sites: preview.sites.map((one) => (one.site === wanted ? { ...one, isChosen: !one.isChosen } : one)),
    });
  return (
    <Group hint="The agent can then use sites in the built-in browser in which you are signed in elsewhere. You choose the sites, and can take it back at any time.">
      {preview ? (
        <>
          <fieldset class="choices sites">
            <legend>Which sites?</legend>
            {preview.sites.map(({ site, isChosen }) => (
              <label key={site}>
                <input type="checkbox" checked={isChosen} onChange={() => toggle(site)} />
                <span>{site}</span>
              </label>
            ))}
            {preview.sites.length === 0 && <p class="hint">No sign-in was found in this browser.</p>}
          </fieldset>
          <LeftBehind source={preview.source} />
          <div class="buttons">
            <button
              type="button"
              class="primary"
              disabled={task.isBusy || !preview.sites.some(({ isChosen }) => isChosen)}
              onClick={() => void begin(preview)}
            >
              Bring them over
            </button>
            <button type="button" onClick={() => setPreview(undefined)}>
              Cancel
            </button>
          </div>
        </>
      ) : profiles ? (
        <Items empty="No browser was found whose sign-ins can be read.">
          {profiles.map(({ id, label, profile }) => (
            <Item key={text(id)} name={text(label)} detail={text(profile)}>
              <button type="button" disabled={task.isBusy} onClick={() => void choose(id)}>
                Choose
              </button>
            </Item>
          ))}
        </Items>
      ) : (
        <div class="buttons">
          <button type="button" class="primary" disabled={task.isBusy} onClick={() => void find()}>
            Choose a browser
          </button>
        </div>
      )}
      <Problem of={task} server={server} />
    </Group>
  );
}

export const browserLoginsEntry: Entry = {
  id: "browser-logins",
  title: "Browser logins",
  isOfApp: true,
  isThere: async ({ desktop }) => isRecord(await desktop?.browserLogins.state()),
  View: BrowserLogins,
};
