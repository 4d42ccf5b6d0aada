// Measures work that must not keep the process busy. The clock would also count the work of others on the machine.

/** Returns the milliseconds of processor time that this process has used for the work. */
export async function processorTime(work: () => unknown): Promise<number> {
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
