// Hooks for what a page of the settings reads, and for what a person does there, each with its state.
import { useEffect, useRef, useState } from "preact/hooks";
import { HostTokenMissing } from "../server/settings-client.ts";

export interface Answer<Value> {
  /** The latest value. It stays while a new one is on its way. */
  value: Value | undefined;
  failure: unknown;
  reload(): Promise<void>;
}

/** Pause before a failed read is repeated. */
const AGAIN_MS = 5_000;

/** Reads at once, again when `key` changes, and after each failure. */
export function useAnswer<Value>(load: () => Promise<Value>, key: unknown = ""): Answer<Value> {
  const [answer, setAnswer] = useState<{ value?: Value; failure?: unknown }>({});
  const latest = useRef(0);
  const reload = async () => {
    const turn = ++latest.current;
    const next = await load().then(
      (value) => ({ value }),
      (failure: unknown) => ({ failure }),
    );
    if (turn === latest.current) setAnswer((before) => ({ value: before.value, ...next }));
  };
  useEffect(() => {
    void reload();
    return () => {
      latest.current++;
    };
  }, [key]);
  const { value, failure } = answer;
  useEffect(() => {
    if (failure === undefined || failure instanceof HostTokenMissing) return;
    const timer = setTimeout(() => void reload(), AGAIN_MS);
    return () => clearTimeout(timer);
  }, [failure]);
  return { value, failure, reload };
}

export interface Task {
  isBusy: boolean;
  failure: unknown;
  /** Runs `act`, unless another one runs. Returns whether all went well. */
  run(act: () => Promise<unknown>): Promise<boolean>;
  /** Runs the failed `act` once more. */
  again(): Promise<boolean>;
}

/** `reload` reads anew what the task has changed. */
export function useTask(reload = async () => {}): Task {
  const [{ isBusy, failure }, setState] = useState<{ isBusy: boolean; failure?: unknown }>({ isBusy: false });
  const last = useRef<() => Promise<unknown>>(async () => {});
  const isRunning = useRef(false);
  const run = async (act: () => Promise<unknown>) => {
    if (isRunning.current) return false;
    isRunning.current = true;
    last.current = act;
    setState({ isBusy: true });
    try {
      await act();
      await reload();
      setState({ isBusy: false });
      return true;
    } catch (error) {
      setState({ isBusy: false, failure: error });
      return false;
    } finally {
      isRunning.current = false;
    }
  };
  return { isBusy, failure, run, again: () => run(last.current) };
}

/** Pause between looks for a change that is expected soon. */
export const WAITING_MS = 1_500;
/** Pause between looks when nothing is expected, but somebody may change something elsewhere. */
export const SETTLED_MS = 10_000;

/** Calls `look` when the person comes back to the page. */
export function useReturn(look: () => Promise<void>): void {
  const latest = useRef(look);
  latest.current = look;
  useEffect(() => {
    const onFocus = () => void latest.current();
    window.addEventListener("focus", onFocus);
    return () => window.removeEventListener("focus", onFocus);
  }, []);
}

/** Calls `look` regularly, and when the person comes back to the page. With `isWaiting`, a change is expected soon. */
export function useWatch(look: () => Promise<void>, isWaiting: boolean): void {
  const latest = useRef(look);
  latest.current = look;
  useReturn(look);
  useEffect(() => {
    const look = () => void (document.hidden || latest.current());
    const timer = setInterval(look, isWaiting ? WAITING_MS : SETTLED_MS);
    return () => clearInterval(timer);
  }, [isWaiting]);
}
