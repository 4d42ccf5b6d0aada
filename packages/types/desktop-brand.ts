// The organisation's name and icon in the app.

export type BrandIconResult = { ok: true } | { ok: false; reason: string };

export interface BrandIconState {
  /** True if an organisation's icon is shown. */
  applied: boolean;
  sourceUrl: string | null;
  /** Reason of the last failure, or null after a success. */
  reason: string | null;
}
