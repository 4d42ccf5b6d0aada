// Makes names for files that come from anywhere and may go to any computer.

/** Matches names that Windows reserves for devices, with any extension. */
export const WINDOWS_RESERVED_PATH_COMPONENT =
  /^(con|prn|aux|nul|clock\$|conin\$|conout\$|(com|lpt)[1-9¹²³])(\..*)?$/is;
/** Limit below the 255 bytes that disks allow. */
const MAX_BYTES = 250;

/**
 * Returns the file's own name, without characters that some system refuses. A name that is too long loses its
 * beginning, as its end tells the kind of file.
 */
export function portableFileName(own: string): string {
  const end = own.slice(-MAX_BYTES).replace(/[\0/\\:]/g, "_");
  const bytes = new TextEncoder().encode(end.replace(/[.\s]+$/, ""));
  // The cut may have split a letter.
  const name = new TextDecoder().decode(bytes.subarray(-MAX_BYTES)).replace(/^\uFFFD+/, "");
  return WINDOWS_RESERVED_PATH_COMPONENT.test(name) ? `_${name}` : name || "file";
}
