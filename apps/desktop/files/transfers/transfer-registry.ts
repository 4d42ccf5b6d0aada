// What pages have begun and may cancel. Nobody waits for it once the page shows another document or is gone.
import { randomUUID } from "node:crypto";
import type { Notices, PageEvents } from "../../shell/index.ts";

export interface TransferSender {
  page: Pick<Notices<PageEvents>, "on">;
}

export type TransferRegistry = ReturnType<typeof createDesktopTransferRegistry>;

export function createDesktopTransferRegistry() {
  const running = new WeakMap<object, Map<string, AbortController>>();
  return {
    /** Without an id it can't be cancelled by the page. */
    async run<T>(
      { page }: TransferSender,
      transferId: string,
      operation: (signal: AbortSignal) => Promise<T>,
    ): Promise<T> {
      const own = running.get(page) ?? new Map<string, AbortController>();
      running.set(page, own);
      const id = transferId || randomUUID();
      if (own.has(id)) throw new Error(`The transfer "${id}" is already active.`);
      const controller = new AbortController();
      own.set(id, controller);
      const stopWatching = [
        page.on("destroyed", () => controller.abort()),
        page.on("navigated", ({ inPlace }) => {
          if (!inPlace) controller.abort();
        }),
      ];
      try {
        return await operation(controller.signal);
      } finally {
        own.delete(id);
        for (const stop of stopWatching) stop();
      }
    },

    /** True when this page had it running. */
    cancel({ page }: TransferSender, transferId: string): boolean {
      const controller = running.get(page)?.get(transferId);
      if (!controller || controller.signal.aborted) return false;
      controller.abort();
      return true;
    },
  };
}
