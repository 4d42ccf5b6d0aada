// The app's other versions: a quiet line when a newer one is there, and the way back when this one can't start.
import { useEffect, useState } from "preact/hooks";
import type { DesktopBridge } from "../host/bridge.ts";
import type { State, Store } from "../model/state.ts";
import { list, reason, record, text } from "../server/values.ts";
import { afterReturn } from "./focus.ts";
import { Icon } from "./icons.tsx";

const LOOK_AGAIN_MS = 6 * 60 * 60 * 1000;

/** Words for the updater's codes. */
const REASONS = new Map([
  ["unavailable", "This build of the app doesn't update itself."],
  ["offline", "The host of the releases can't be reached. Look whether this computer is online."],
  ["update-not-downloaded", "The update isn't here yet. Download it first."],
]);

interface Props {
  desktop: DesktopBridge;
  state: State;
  store: Store;
}

export function NewerVersion({ desktop: { updater }, state, store }: Props) {
  const { newerVersion: newer, dismissedVersion } = state;
  const [percent, setPercent] = useState<number>();
  const [problem, setProblem] = useState("");
  const look = async () => {
    // Keep a version that is downloaded already.
    const answer = record(await updater.check(undefined, undefined, { preserveStaged: true }));
    setPercent(undefined);
    const here = text(answer.stagedVersion);
    const isHere = here !== "";
    const { newerVersion: known } = store.get();
    if (text(answer.reason)) {
      // After a failed search, keep naming the version that was found before, but ask anew whether it is downloaded.
      if (known) store.set({ newerVersion: { ...known, version: here || known.version, isHere } });
      return;
    }
    const found = { version: here || text(answer.latestVersion), isHere, obstacle: text(answer.obstacle) };
    store.set({ newerVersion: answer.available === true ? found : undefined });
  };
  const lookQuietly = () => void look().catch(() => {});
  useEffect(() => {
    lookQuietly();
    const timer = setInterval(lookQuietly, LOOK_AGAIN_MS);
    // The settings can begin a download, too.
    let isAsked = false;
    const unsubscribe = updater.onDownloadProgress((progress) => {
      setPercent(progress.percent);
      if (isAsked) return;
      isAsked = true;
      // The answer waits until the download has ended, whether well or not.
      const ended = () => {
        isAsked = false;
      };
      void look().then(ended, ended);
    });
    return () => {
      clearInterval(timer);
      unsubscribe();
    };
  }, []);
  const run = async (act: () => Promise<unknown>) => {
    setProblem("");
    try {
      const answer = record(await act());
      if (answer.ok !== true) throw new Error(explainUpdater(answer.reason));
    } catch (error) {
      setPercent(undefined);
      setProblem(reason(error));
    }
    // Look again, as the action may have changed what is offered.
    lookQuietly();
  };
  const download = () => {
    setPercent(0);
    void run(() => updater.download());
  };
  if (!newer || dismissedVersion === newer.version) return null;
  return (
    <p class="notice">
      <span>
        Version {newer.version} {newer.isHere ? "is ready." : "is there."}
        {/* Don't announce every per cent to screen readers. */}
        {percent !== undefined && (
          <span aria-live="off">
            {percent < 100 ? ` ${Math.floor(percent)} % downloaded.` : " Checking it."}
          </span>
        )}
        {` ${newer.obstacle || problem}`}
      </span>
      {newer.isHere ? (
        <button type="button" onClick={() => void run(() => updater.installAndRestart())}>
          Restart now
        </button>
      ) : (
        percent === undefined &&
        !newer.obstacle && (
          <button type="button" onClick={afterReturn(download)}>
            Download
          </button>
        )
      )}
      <button
        type="button"
        aria-label="Dismiss"
        onClick={afterReturn(() => store.set({ dismissedVersion: newer.version }))}
      >
        <Icon name="cross" />
      </button>
    </p>
  );
}

/** Shown only if there is a version to go back to. */
export function PreviousVersion({ desktop: { recovery } }: { desktop: DesktopBridge }) {
  const [version, setVersion] = useState("");
  const [message, setMessage] = useState("");
  const [isBusy, setBusy] = useState(false);
  useEffect(() => {
    const find = async () => {
      const releases = list(record(await recovery.list()).releases).map(record);
      setVersion(text(releases.find(({ marking }) => marking === "previous")?.version));
    };
    find().catch(() => {});
  }, []);
  const restore = async () => {
    setBusy(true);
    // The answer may take a moment, until a running check of the releases has given up.
    setMessage("One moment.");
    const answer = await recovery.restorePrevious().catch((error) => ({ reason: reason(error) }));
    const { message: next, reason: problem } = record(answer);
    setMessage(text(next) || text(problem));
    setBusy(false);
  };
  if (!version) return null;
  return (
    <>
      <button type="button" disabled={isBusy} onClick={() => void restore()}>
        Restore previous version
      </button>
      {message && <span role="status">{message}</span>}
    </>
  );
}

export function explainUpdater(reason: unknown): string {
  return REASONS.get(text(reason)) ?? (text(reason) || "It didn't work.");
}
