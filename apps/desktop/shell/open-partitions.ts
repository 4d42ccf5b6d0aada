// The partitions that a program has opened, each made once.
import { ChromiumPartition } from "./chromium/chromium-partition.ts";
import type { ShellHost } from "./partition.ts";

const partitions = new WeakMap<ShellHost, Map<string, ChromiumPartition>>();

/** Opens a partition. The same host and name always give the same object. "app" holds the app's windows. */
export function openPartition(name: string, host: ShellHost): ChromiumPartition {
  const known = partitions.get(host) ?? new Map<string, ChromiumPartition>();
  partitions.set(host, known);
  const partition = known.get(name) ?? new ChromiumPartition(name, host);
  known.set(name, partition);
  return partition;
}

/** Ends the partitions for good. Otherwise, late calls for a page would start a browser that nobody ends. */
export async function closePartitions(host: ShellHost): Promise<void> {
  await Promise.all([...(partitions.get(host)?.values() ?? [])].map((partition) => partition.end()));
}
