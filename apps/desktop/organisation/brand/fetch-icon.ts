// Fetches an organisation's icon from the address that the organisation names.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { IconFailure } from "./icon-failure.ts";
import type { IconImage, ReadIconImage } from "./icon-image.ts";

const BRAND_ICON_MAX_BYTES = 2 * 1024 * 1024;
const BRAND_ICON_FETCH_TIMEOUT_MS = 10_000;
/**
 * The same text as the control plane sends when it checks an address. Hosts that serve only browsers then answer both
 * alike.
 */
const BRAND_ICON_FETCH_USER_AGENT =
  "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Safari/537.36";
const MIN_SIDE = 64;
const MAX_PROPORTION = 1.5;

/** Returns the trimmed address, as it is compared and stored. */
export function normalizeBrandIconSourceUrl(value: unknown): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (!URL.canParse(text) || !/^https?:$/.test(new URL(text).protocol)) throw new IconFailure("invalid-url");
  return text;
}

export async function fetchBrandIconBuffer(
  url: string,
  fetcher: Transport,
  timeoutMs = BRAND_ICON_FETCH_TIMEOUT_MS,
): Promise<Uint8Array> {
  const signal = deadlineSignal(timeoutMs);
  try {
    const { ok, headers, body } = await fetcher(url, {
      headers: { "user-agent": BRAND_ICON_FETCH_USER_AGENT, accept: "image/*,*/*" },
      credentials: "omit",
      signal,
    });
    const isTooLarge = Number(headers.get("content-length")) > BRAND_ICON_MAX_BYTES;
    if (!ok || isTooLarge) {
      await body?.cancel();
      throw new IconFailure(ok ? "too-large" : "http-status");
    }
    const bytes = await readBoundedBody(body, BRAND_ICON_MAX_BYTES);
    if (!bytes) throw new IconFailure("too-large");
    return bytes;
  } catch (error) {
    if (error instanceof IconFailure) throw error;
    throw new IconFailure(signal.aborted ? "timeout" : "fetch-failed", error);
  }
}

export async function readBrandIcon(bytes: Uint8Array, readImage: ReadIconImage): Promise<IconImage> {
  const image = await readImage(bytes);
  if (!image) throw new IconFailure("invalid-image");
  const { width, height } = image;
  if (width < MIN_SIDE || height < MIN_SIDE) throw new IconFailure("too-small");
  // Multiply instead of dividing: 96 to 64 must pass, and 1/1.5 is no exact number.
  const isLong = Math.max(width, height) > MAX_PROPORTION * Math.min(width, height);
  if (isLong) throw new IconFailure("invalid-aspect");
  return image;
}
