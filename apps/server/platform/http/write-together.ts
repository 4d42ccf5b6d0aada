// Sends small messages together that are ready in the same turn of the event loop. The receiving processes are then
// awake for most of them. Waking a process costs more than the write itself.

let due: (() => void)[] = [];

export function writeTogether(write: () => void): void {
  if (due.push(write) === 1) setImmediate(writeAll);
}

function writeAll(): void {
  const writes = due;
  due = [];
  for (const write of writes) write();
}
