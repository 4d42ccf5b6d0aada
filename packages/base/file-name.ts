// Names for files that come from anywhere and may go to any computer.

/** Names that Windows gives to devices, whatever extension follows. */
export const WINDOWS_RESERVED_PATH_COMPONENT =
  /^(con|prn|aux|nul|clock\$|conin\$|conout\$|(com|lpt)[1-9¹²³])(\..*)?$/is;
/** Disks take 255 bytes. */
const MAX_BYTES = 250;

/** The file's own name, but for what some system can't take. Of a longer one the end is left, which tells its kind. */
export function portableFileName(own: string): string {
  const end = own.slice(-MAX_BYTES).replace(/[\0/\\:]/g, "_");
  const bytes = new TextEncoder().encode(end.replace(/[.\s]+$/, ""));
  // The cut may go through a letter.
  const name = new TextDecoder().decode(bytes.subarray(-MAX_BYTES)).replace(/^\uFFFD+/, "");
  return WINDOWS_RESERVED_PATH_COMPONENT.test(name) ? `_${name}` : name || "file";
}
