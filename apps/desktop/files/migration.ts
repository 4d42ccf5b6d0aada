// Data of the app's previous generation. The page takes the data over once, then the file is put aside.
import { rename } from "node:fs/promises";
import { join } from "node:path";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { App, Bridge } from "../shell/index.ts";

/**
 * 67,108,864 bytes; the text is read and parsed as a whole.
 */
const MAX_BYTES = 64 * 1024 * 1024;

/**
 * Reading leaves the file in place, so a page that stops before `ackSnapshot` gets the same data
 * again next time.
 */
export function registerMigrationIpc(app: Pick<App, "userData">, bridge: Pick<Bridge, "handle">): void {
  const path = join(app.userData, "migration-snapshot.v1.json");

  bridge.handle("tidewell:migration:readSnapshot", async () => {
    try {
      // An absent file becomes undefined and then null, without a warning. Other failures, broken
      // JSON included, reach the `catch`.
      const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch(ifMissing);
      const snapshot: unknown = text === undefined ? null : JSON.parse(text);
      return isRecord(snapshot) && snapshot.version === 1 ? snapshot : null;
    } catch (error) {
      console.warn("[migration] failed to read snapshot", error);
      return null;
    }
  });

  bridge.handle("tidewell:migration:ackSnapshot", async () => {
    try {
      // A second call finds nothing to rename and answers `moved: false` with `ok: true`, so
      // repeating it does no harm.
      const moved = await rename(path, join(app.userData, "migration-snapshot.v1.done.json")).then(
        () => true,
        ifMissing,
      );
      return { ok: true, moved: moved ?? false };
    } catch (error) {
      console.warn("[migration] failed to rename snapshot", error);
      return { ok: false, moved: false };
    }
  });
}
