// How the app shows the organisation that it belongs to.

export type BrandIconResult = { ok: true } | { ok: false; reason: string };

export interface BrandIconState {
  /** Whether an organisation's icon is shown. */
  applied: boolean;
  sourceUrl: string | null;
  /** Of the last failure; null after a success. */
  reason: string | null;
}
