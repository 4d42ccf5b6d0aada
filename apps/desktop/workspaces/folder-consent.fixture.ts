// A consent that agrees to everything, for tests of what comes afterwards.
import type { FolderConsent } from "./folder-consent.ts";

export const TRUSTS_ALL: FolderConsent = {
  mayOpen: async () => true,
  reconsider: () => {},
  forget: async () => {},
  noteOwnFolder: async () => {},
  guard: { objection: async () => undefined, isAgreed: async () => true, noteOwn: async () => {} },
  askAboutSettings: () => true,
};
