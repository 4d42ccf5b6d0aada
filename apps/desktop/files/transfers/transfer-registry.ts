// The transfers that pages have begun and may cancel. A transfer ends when its page shows another document or is gone.
import { randomUUID } from "node:crypto";
import type { Notices, PageEvents } from "../../shell/index.ts";

export interface TransferSender {
  page: Pick<Notices<PageEvents>, "on">;
}

export type TransferRegistry = ReturnType<typeof createDesktopTransferRegistry>;

export function createDesktopTransferRegistry() {
  const running = new WeakMap<object, Map<string, AbortController>>();
  return {
    /** Runs a transfer. The page can't cancel one without an id. */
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

    /** Returns true when this page had the transfer running. */
    cancel({ page }: TransferSender, transferId: string): boolean {
      const controller = running.get(page)?.get(transferId);
      if (!controller || controller.signal.aborted) return false;
      controller.abort();
      return true;
    },
  };
}
