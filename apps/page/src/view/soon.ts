// Work that must not hold up the page: what is needed for the next picture at once, the rest in slices between which
// the person can type and scroll.
import { useLayoutEffect, useRef, useState } from "preact/hooks";

/** Before the picture in which it is first to be seen. */
const FIRST_SLICE_MS = 24;
const SLICE_MS = 8;

/** The newest job comes first: it stands at the conversation's end, which is where the person looks. */
const jobs = new Set<() => void>();
/** Until then the present task may work; 0 before it has begun. */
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
  /** What was made last, perhaps of an older source; nothing before the first time. */
  value: T | undefined;
  /** Makes it next, when it comes into sight. */
  onContentVisibilityAutoStateChange: (event: ContentVisibilityAutoStateChangeEvent) => void;
}

/** What `make` gives for this source, as soon as there is time for it. */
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
