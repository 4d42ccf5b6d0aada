// Newer versions of the app, and the way back to an older one.
import { useEffect, useState } from "preact/hooks";
import type { DesktopBridge } from "../../host/bridge.ts";
import { isRecord, list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask } from "../tasks.ts";

/** What the updater says in a word of its own. */
const REASONS = new Map([
  ["unavailable", "This build of the app doesn't update itself."],
  ["update-not-downloaded", "The update isn't here yet. Download it first."],
]);

type Step = "unknown" | "latest" | "available" | "downloaded";

function Updates({ needs, state }: EntryProps) {
  const { desktop, server } = needs;
  const channel = useAnswer(async () => record(await desktop?.updater.getChannel()));
  if (!desktop) return null;
  return (
    <>
      <Read answer={channel} server={server}>
        {({ currentVersion }) => (
          <Group hint={`You have version ${text(currentVersion)}.`}>
            <NextVersion needs={needs} desktop={desktop} isWanted={state.wantsUpdate === true} />
          </Group>
        )}
      </Read>
      {/* Elsewhere there is only one. */}
      {desktop.meta.platform === "darwin" && channel.value && (
        <Channel
          desktop={desktop}
          needs={needs}
          channel={text(channel.value.channel)}
          done={channel.reload}
        />
      )}
      <OlderVersions desktop={desktop} needs={needs} />
    </>
  );
}

interface Props {
  needs: SettingsNeeds;
  desktop: DesktopBridge;
}

function NextVersion({ needs, desktop, isWanted }: Props & { isWanted: boolean }) {
  const [step, setStep] = useState<Step>("unknown");
  const [version, setVersion] = useState("");
  const [percent, setPercent] = useState(0);
  const task = useTask();
  useEffect(() => desktop.updater.onDownloadProgress((progress) => setPercent(progress.percent)), []);
  const check = () =>
    task.run(async () => {
      // What is downloaded already stays as it is.
      const answer = record(await desktop.updater.check(undefined, undefined, { preserveStaged: true }));
      const { available, latestVersion, stagedVersion, reason } = answer;
      if (text(reason)) throw new Error(explain(reason));
      setVersion(text(latestVersion));
      if (available !== true) setStep("latest");
      else setStep(stagedVersion === latestVersion ? "downloaded" : "available");
    });
  useEffect(() => {
    if (!isWanted) return;
    needs.store.set({ wantsUpdate: false });
    void check();
  }, [isWanted]);
  const download = () =>
    task.run(async () => {
      expectOk(await desktop.updater.download());
      setStep("downloaded");
    });
  const install = () => task.run(async () => expectOk(await desktop.updater.installAndRestart()));
  return (
    <>
      <div class="buttons">
        {step === "available" ? (
          <button type="button" class="primary" disabled={task.isBusy} onClick={() => void download()}>
            Download {version}
          </button>
        ) : step === "downloaded" ? (
          <button type="button" class="primary" disabled={task.isBusy} onClick={() => void install()}>
            Restart now
          </button>
        ) : (
          <button type="button" class="primary" disabled={task.isBusy} onClick={() => void check()}>
            Look for updates
          </button>
        )}
      </div>
      <p class="hint" role="status">
        {step === "latest" && "This is the newest version."}
        {step === "available" && task.isBusy && `${Math.round(percent)} % of ${version} is here.`}
        {step === "downloaded" && `Version ${version} is here. Work of the agent goes on after the restart.`}
      </p>
      <Problem of={task} server={needs.server} />
    </>
  );
}

function Channel({ needs, desktop, channel, done }: Props & { channel: string; done: () => Promise<void> }) {
  const task = useTask();
  const choose = (next: string) =>
    task.run(async () => {
      await desktop.updater.setChannel(next);
      await done();
    });
  return (
    <Group title="Which versions">
      <fieldset class="choices" disabled={task.isBusy}>
        <legend class="unseen">Which versions</legend>
        {[
          { id: "stable", name: "Finished versions" },
          { id: "alpha", name: "Early versions, with faults" },
        ].map(({ id, name }) => (
          <label key={id}>
            <input type="radio" name="channel" checked={channel === id} onChange={() => void choose(id)} />
            <span>{name}</span>
          </label>
        ))}
      </fieldset>
      <Problem of={task} server={needs.server} />
    </Group>
  );
}

/** Read on demand: each version is looked up and verified first. */
function OlderVersions({ needs, desktop }: Props) {
  const [releases, setReleases] = useState<Record<string, unknown>[]>();
  const [message, setMessage] = useState("");
  const task = useTask();
  const read = () =>
    task.run(async () => setReleases(list(expectOk(await desktop.recovery.list()).releases).map(record)));
  const use = (id: unknown) =>
    task.run(async () => setMessage(text(expectOk(await desktop.recovery.use(id)).message)));
  return (
    <Group title="Other versions" hint="If the app has got worse with an update, go back. Your work stays.">
      {releases ? (
        <Items empty="No other version can be had.">
          {releases.map(({ id, version, marking }) => (
            <Item key={text(id)} name={text(version)} state={marking === "current" ? "This one" : undefined}>
              {marking !== "current" && (
                <Confirm
                  label="Use"
                  sure={`Restart with ${text(version)}`}
                  isDisabled={task.isBusy}
                  act={() => void use(id)}
                />
              )}
            </Item>
          ))}
        </Items>
      ) : (
        <div class="buttons">
          <button type="button" disabled={task.isBusy} onClick={() => void read()}>
            {task.isBusy && <span class="working-dot" aria-hidden="true" />} Show them
          </button>
        </div>
      )}
      {message && <p role="status">{message}</p>}
      <Problem of={task} server={needs.server} />
    </Group>
  );
}

function explain(reason: unknown): string {
  return REASONS.get(text(reason)) ?? (text(reason) || "It didn't work.");
}

function expectOk(answer: unknown): Record<string, unknown> {
  const { ok, reason } = record(answer);
  if (ok !== true) throw new Error(explain(reason));
  return record(answer);
}

/** A version in which the page has come up and reached the engine is one to go back to. */
export function rememberHealthyVersion({ store, desktop }: SettingsNeeds): void {
  if (!desktop) return;
  let isRecorded = false;
  store.subscribe(() => {
    if (isRecorded || store.get().phase.name !== "ready") return;
    isRecorded = true;
    void desktop.recovery.recordHealthy().catch(() => {});
  });
}

export const updatesEntry: Entry = {
  id: "updates",
  title: "Updates",
  isOfApp: true,
  isThere: async ({ desktop }) => isRecord(await desktop?.updater.getChannel()),
  View: Updates,
};
