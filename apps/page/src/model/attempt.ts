import { reason } from "../server/values.ts";
import type { Store } from "./state.ts";

/** Runs `act` and shows a failure to the person. Returns whether all went well. */
export type Attempt = (act: () => Promise<void>) => Promise<boolean>;

export function createAttempt(store: Store): Attempt {
  return async (act) => {
    try {
      store.set({ notice: undefined });
      await act();
      return true;
    } catch (error) {
      store.set({ notice: { tone: "error", text: reason(error) } });
      return false;
    }
  };
}
