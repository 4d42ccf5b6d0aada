// For tests of what must not keep the process busy: the clock would also count the work of others on the machine.

/** The milliseconds that this process has worked for it. */
export async function processorTime(work: () => unknown): Promise<number> {
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
