// Shows newer versions of the app, and the way back to an older one.
import { useEffect, useState } from "preact/hooks";
import { explainUpdater } from "../../cards/versions.tsx";
import type { DesktopBridge } from "../../host/bridge.ts";
import { list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps, SettingsNeeds } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem } from "../parts.tsx";
import { useAnswer, useTask } from "../tasks.ts";

/**
 * Chooses both the button and the sentence beside it. It stays "unknown" until a check or a
 * download has succeeded, and a failed task leaves it as it was.
 */
type Step = "unknown" | "latest" | "available" | "downloaded";

function Updates({ needs, state }: EntryProps) {
  const { desktop } = needs;
  // Ask the app for its version: the updater answers only after a download that is under way.
  const build = useAnswer(async () => desktop?.invokeDesktop("appBuildInfo"));
  // This return has to stay below `useAnswer`, as hooks must run in the same order on each render.
  // That is why the question above uses `desktop?.`.
  if (!desktop) return null;
  return (
    <>
      <Group hint={`You have version ${build.value?.version ?? "…"}.`}>
        <NextVersion needs={needs} desktop={desktop} isWanted={state.wantsUpdate === true} />
      </Group>
      {/* Only macOS has more than one channel. */}
      {desktop.meta.platform === "darwin" && <Channel desktop={desktop} needs={needs} />}
      <OlderVersions desktop={desktop} needs={needs} />
    </>
  );
}

interface Props {
  needs: SettingsNeeds;
  desktop: DesktopBridge;
}

/**
 * Goes from a check to a download to a restart. All three share one task, so a running one
 * disables the button, and a failure of any of them shows in the same place.
 */
function NextVersion({ needs, desktop, isWanted }: Props & { isWanted: boolean }) {
  const [step, setStep] = useState<Step>("unknown");
  const [version, setVersion] = useState("");
  const [obstacle, setObstacle] = useState("");
  const [percent, setPercent] = useState<number>();
  const task = useTask();
  // The line above the message field can begin a download, too. This check is answered when the download has ended.
  const follow = (progress: { percent: number }) => {
    // The number appears at once, and the answer to the check takes it away again and sets the
    // step. `check` is declared further down, which works because `follow` is called only after
    // the render.
    setPercent(progress.percent);
    void check();
  };
  const check = () =>
    task.run(async () => {
      // Keep a version that is downloaded already.
      const answer = record(await desktop.updater.check(undefined, undefined, { preserveStaged: true }));
      // Cleared before a reason can throw: the status line puts the percentage first, so a number
      // left behind would hide everything else it has to say.
      setPercent(undefined);
      const { available, latestVersion, stagedVersion, reason } = answer;
      // A reason arrives inside an ordinary answer and is turned into a failure here. The step,
      // version and obstacle of the last good check then stay.
      if (text(reason)) throw new Error(explainUpdater(reason));
      setVersion(text(latestVersion));
      setObstacle(text(answer.obstacle));
      // Only a literal `true` counts as available. If 2.1.0 is the latest and 2.1.0 is staged, it
      // is "downloaded"; with 2.0.0 staged, it is "available" and has to be downloaded first.
      if (available !== true) setStep("latest");
      else setStep(stagedVersion === latestVersion ? "downloaded" : "available");
    });
  // Subscribes once, and hands what the bridge returns to the effect as its cleanup. The `follow`
  // of the first render is enough, because state setters stay the same between renders.
  useEffect(() => desktop.updater.onDownloadProgress(follow), []);
  useEffect(() => {
    if (!isWanted) return;
    // The wish is taken back before the check starts, so that opening the page again later doesn't
    // repeat it. When `isWanted` turns false, the effect runs once more and returns at its first
    // line.
    needs.store.set({ wantsUpdate: false });
    void check();
  }, [isWanted]);
  const download = () =>
    task.run(async () => {
      // Shows "0 %" before the first progress arrives.
      setPercent(0);
      const answer = await desktop.updater.download();
      setPercent(undefined);
      // Throws if the download was refused, so the step stays "available" and the same button can
      // try again. The percentage is already gone by then.
      expectOk(answer);
      setStep("downloaded");
    });
  const install = () => task.run(async () => expectOk(await desktop.updater.installAndRestart()));
  // A version with an obstacle gets no download button but "Look for updates", so that the person
  // can check again once the obstacle is gone. The percentage is rounded down: 99.7 shows as 99.
  return (
    <>
      <div class="buttons">
        {step === "available" && !obstacle ? (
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
      <div class="two-lines">
        <p class="hint" role="status">
          {percent !== undefined
            ? `${Math.floor(percent)} % of ${version || "the next version"} is here.`
            : task.isBusy
              ? "One moment."
              : task.failure === undefined && explainStep(step, version, obstacle)}
        </p>
        <Problem of={task} server={needs.server} />
      </div>
    </>
  );
}

/**
 * With an empty obstacle, "available" yields an empty string, since the download button names the
 * version already. The last line is reached only for "downloaded".
 */
function explainStep(step: Step, version: string, obstacle: string): string {
  if (step === "latest") return "This is the newest version.";
  if (step === "available") return obstacle && `There is version ${version}. ${obstacle}`;
  if (step === "unknown") return "";
  return `Version ${version} is here. Work of the agent goes on after the restart.`;
}

/**
 * The checked choice follows what the app reports, not the click. Until the first answer `value`
 * is undefined, and neither choice is checked.
 */
function Channel({ needs, desktop }: Props) {
  const { value, reload } = useAnswer(async () => record(await desktop.updater.getChannel()));
  const task = useTask();
  const choose = (next: string) =>
    task.run(async () => {
      await desktop.updater.setChannel(next);
      // Reads the channel back after setting it. If setting fails, this is skipped and the earlier
      // value stays.
      await reload();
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
            <input
              type="radio"
              name="channel"
              checked={value?.channel === id}
              onChange={() => void choose(id)}
            />
            <span>{name}</span>
          </label>
        ))}
      </fieldset>
      <Problem of={task} server={needs.server} />
    </Group>
  );
}

/** Lists older versions on demand, as each is looked up and verified first. */
function OlderVersions({ needs, desktop }: Props) {
  const [answer, setAnswer] = useState<Record<string, unknown>>();
  const [message, setMessage] = useState("");
  const task = useTask();
  // `expectOk` throws before `setAnswer` is reached, so a failed refresh keeps the list that is
  // already shown.
  const read = () => task.run(async () => setAnswer(expectOk(await desktop.recovery.list())));
  const releases = list(answer?.releases).map(record);
  // A successful answer can carry a reason, too. It takes the place of an empty list, or stands as
  // a hint below a filled one, so it shows once either way.
  const missing = text(answer?.reason);
  const use = (id: unknown) =>
    task.run(async () => setMessage(text(expectOk(await desktop.recovery.use(id)).message)));
  return (
    <Group title="Other versions" hint="If the app has got worse with an update, go back. Your work stays.">
      {/* Keep the button above the list, so that it stays in its place. */}
      <div class="buttons">
        <button type="button" disabled={task.isBusy} onClick={() => void read()}>
          {task.isBusy && <span class="working-dot" aria-hidden="true" />}{" "}
          {answer ? "Refresh the list" : "Show them"}
        </button>
      </div>
      {answer && (
        <Items empty={missing ? explainUpdater(missing) : "No other version is offered."}>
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
      )}
      {missing && releases.length > 0 && <p class="hint">{explainUpdater(missing)}</p>}
      {message && <p role="status">{message}</p>}
      <Problem of={task} server={needs.server} />
    </Group>
  );
}

/**
 * Turns a refusal that came as an answer into an exception, so that `task.run` handles it like a
 * failed call. Anything but a literal `true` in `ok` counts as a refusal.
 */
function expectOk(answer: unknown): Record<string, unknown> {
  const { ok, reason } = record(answer);
  if (ok !== true) throw new Error(explainUpdater(reason));
  return record(answer);
}

/**
 * Tells the app that this version works, once the page has reached the engine. Only such versions can be returned to.
 */
export function rememberHealthyVersion({ store, desktop }: SettingsNeeds): void {
  if (!desktop) return;
  let isRecorded = false;
  store.subscribe(() => {
    if (isRecorded || store.get().phase.name !== "ready") return;
    // Set before the call, so that store changes during the call don't send a second one. A failed
    // call is ignored and not repeated while this page lives.
    isRecorded = true;
    void desktop.recovery.recordHealthy().catch(() => {});
  });
}

export const updatesEntry: Entry = {
  id: "updates",
  title: "Updates",
  isOfApp: true,
  // Matches the early return in `Updates`, which has nothing to show without the desktop app.
  isThere: async ({ desktop }) => desktop !== undefined,
  View: Updates,
};
