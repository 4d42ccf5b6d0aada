// The lists in what the cloud publishes.
import * as z from "zod";

/** Without the entries that can't be used: one of them, or one of a newer kind, must not cost the member all others. */
export function soundEntries<Entry>(entry: z.ZodType<Entry>) {
  return z.array(z.unknown()).transform((entries) =>
    entries.flatMap((value) => {
      const { success, data } = entry.safeParse(value);
      return success ? [data] : [];
    }),
  );
}
