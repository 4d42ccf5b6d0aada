// Matches the engine's wildcards, as its permission rules use them.

/**
 * Matches "*" with any run of characters, and "?" with a single one. A final " *" may be missing: "ls *" covers "ls".
 */
export function matchesPermissionPattern(
  input: string,
  pattern: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const normal = (text: string) => {
    const slashed = text.replaceAll("\\", "/");
    return platform === "win32" ? slashed.toLowerCase() : slashed;
  };
  const text = normal(input);
  const glob = normal(pattern);
  if (matchesWildcard(text, glob)) return true;
  return glob.endsWith(" *") && matchesWildcard(text, glob.slice(0, -2));
}

/**
 * Finds the pieces between the stars one after the other, each as early as possible. Nothing is tried twice, however
 * many stars there are.
 */
export function matchesWildcard(text: string, pattern: string): boolean {
  const pieces = pattern.split("*");
  const first = pieces.shift() ?? "";
  const last = pieces.pop();
  if (last === undefined) return text.length === first.length && standsAt(text, first, 0);
  if (text.length < first.length + last.length) return false;
  const end = text.length - last.length;
  if (!standsAt(text, first, 0) || !standsAt(text, last, end)) return false;
  let from = first.length;
  for (const piece of pieces) {
    const found = findPiece(text, piece, from);
    if (found < 0 || found + piece.length > end) return false;
    from = found + piece.length;
  }
  return true;
}

function findPiece(text: string, piece: string, from: number): number {
  if (!piece.includes("?")) return text.indexOf(piece, from);
  for (let index = from; index + piece.length <= text.length; index++) {
    if (standsAt(text, piece, index)) return index;
  }
  return -1;
}

function standsAt(text: string, piece: string, index: number): boolean {
  if (!piece.includes("?")) return text.startsWith(piece, index);
  for (let offset = 0; offset < piece.length; offset++) {
    if (piece[offset] !== "?" && piece[offset] !== text[index + offset]) return false;
  }
  return true;
}
