// Reads the lists in the cloud's documents.
import * as z from "zod";

/**
 * Makes a schema that leaves out unusable entries. A single wrong entry, or one of a newer kind, must not cost the
 * member all others.
 */
export function soundEntries<Entry>(entry: z.ZodType<Entry>) {
  return z.array(z.unknown()).transform((entries) =>
    entries.flatMap((value) => {
      const { success, data } = entry.safeParse(value);
      return success ? [data] : [];
    }),
  );
}
