// Finds out why a request had no answer. The real reason, such as a bad certificate, often lies deep in the causes.
import { errorCode } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";

const MAX_CAUSES = 6;

/** Returns the failure and its causes, the nearest first. */
export function causesOf(failure: unknown, maxCauses = MAX_CAUSES): unknown[] {
  const chain: unknown[] = [];
  let link = failure;
  while (link !== undefined && link !== null && chain.length <= maxCauses && !chain.includes(link)) {
    chain.push(link);
    link = causeOf(link);
  }
  return chain;
}

/** Returns the table's value for the nearest cause whose name or code stands there. */
export function findCause<T>(
  failure: unknown,
  table: ReadonlyMap<string | undefined, T>,
  maxCauses?: number,
): T | undefined {
  for (const link of causesOf(failure, maxCauses)) {
    const name = link instanceof Error ? link.name : undefined;
    const known = table.get(name) ?? table.get(errorCode(link)?.toUpperCase());
    if (known !== undefined) return known;
  }
  return undefined;
}

/** Some libraries put the cause among the data of their errors. */
function causeOf(link: unknown): unknown {
  if (!isRecord(link)) return undefined;
  return link.cause ?? (isRecord(link.data) ? link.data.cause : undefined);
}
