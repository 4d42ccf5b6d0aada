// Runs work that must not hold up the page. It begins at once, so that short work is done before the window is drawn
// next. The rest follows in slices, between which the person can type and scroll.
import { useLayoutEffect, useRef, useState } from "preact/hooks";

/** Longest time for work before the window is drawn next. */
const FIRST_SLICE_MS = 24;
const SLICE_MS = 8;

/** Waiting jobs. The newest one runs first: it belongs to the conversation's end, where the person looks. */
const jobs = new Set<() => void>();
/** Time at which the present slice ends, or 0 before it has begun. */
let sliceEnd = 0;

function begin(job: () => void): () => void {
  jobs.add(job);
  if (sliceEnd === 0) {
    sliceEnd = performance.now() + FIRST_SLICE_MS;
    setTimeout(goOn);
  }
  queueMicrotask(work);
  return () => void jobs.delete(job);
}

function goOn(): void {
  sliceEnd = performance.now() + SLICE_MS;
  work();
  if (jobs.size > 0) setTimeout(goOn);
  else sliceEnd = 0;
}

function work(): void {
  const waiting = [...jobs];
  while (performance.now() < sliceEnd) {
    const job = waiting.pop();
    if (!job) return;
    if (jobs.delete(job)) job();
  }
}

export interface Made<T> {
  /** The latest result, perhaps of an older source. Undefined before the first one. */
  value: T | undefined;
  /** Moves the job to the front when its place comes into sight. */
  onContentVisibilityAutoStateChange: (event: ContentVisibilityAutoStateChangeEvent) => void;
}

/** Returns the result of `make` for this source, as soon as there is time for it. */
export function useSoon<T>(source: string, make: (before: T | undefined) => T): Made<T> {
  const [value, setValue] = useState<T>();
  const last = useRef<T>(undefined);
  const waiting = useRef(() => {});
  useLayoutEffect(() => {
    const job = () => {
      last.current = make(last.current);
      setValue(last.current);
    };
    waiting.current = job;
    return begin(job);
  }, [source]);
  return {
    value,
    onContentVisibilityAutoStateChange({ skipped }) {
      if (!skipped && jobs.delete(waiting.current)) jobs.add(waiting.current);
    },
  };
}
