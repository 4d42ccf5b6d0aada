// Sends small messages that are ready in the same turn of the event loop one right after the other. The processes at
// the other ends are then awake for most of them, and to wake one costs more than the write itself.

let due: (() => void)[] = [];

export function writeTogether(write: () => void): void {
  if (due.push(write) === 1) setImmediate(writeAll);
}

function writeAll(): void {
  const writes = due;
  due = [];
  for (const write of writes) write();
}
