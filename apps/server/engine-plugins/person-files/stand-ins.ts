// Keeps a file's text from being replaced by a few words or signs such as "... existing code ...". Models write them in
// their answers for what stays as it is, and sometimes when they write a whole file, too. Some write nothing at all, or
// the numbers that they have read before the lines.

/** Lines such as "// ... existing code ...", "… Rest unverändert …" and "[The rest of the text stays the same]". */
const REMARK =
  /^\W{0,9}(?:(?:\.{3} |…) ?\(?(?:\w{2,3} )?(?:rest[eo]?|(?:restlich|übrig|bestehend)\w+|remaining|existing) \w|\[[^\],]* (?:unchanged|unverändert|same|gleich)\W*$)/i;

/** Lines of mere dots and signs, such as "[...]" and "…;…;…", but none to sign on. */
const DOTS = /^(?!.*\.{5})[^\p{L}\p{N}]*(?:\.{3}|…)[^\p{L}\p{N}]*$/u;

/** Lines in any language that begin with dots, such as "……（其余不变）……". In code, a name follows on them at once. */
const BEGUN_WITH_DOTS = /^[^\p{L}\p{N}]*(?:\.{3}|…+)(?:[ （]|\p{L}.*(?:\.{3}|…)[^\p{L}\p{N}]*$)/u;

/** Throws if the agent can't mean its text in place of the file's, which it knows. */
export function refuseUnmeantText(old: string, text: string): void {
  const refuse = (reason: string) => {
    throw new Error(`${reason} If you mean it so, write the file with a command.`);
  };
  if (!text.trim() && old.trim())
    refuse("An empty text would take the place of the file's: nothing was changed.");
  if (isNumbered(text) && old.trim() && !isNumbered(old))
    refuse("The numbers before the lines aren't in the file: nothing was changed. Leave them out.");
  if (text.length >= old.length) return;
  // Whoever has written most of the text has hardly left out the rest.
  const signs = text.length < old.length / 2 ? [REMARK, DOTS, BEGUN_WITH_DOTS] : [REMARK];
  const lines = text.split("\n").map((line) => line.trim());
  const standIn = lines.find((line) => signs.some((sign) => sign.test(line)) && !old.includes(line));
  if (standIn)
    refuse(
      `"${standIn}" would take the place of the text that it stands for: nothing was changed. Change only a part, or write the whole text.`,
    );
}

/** Whether all lines have numbers before them, as the tool that reads files shows them. */
function isNumbered(text: string): boolean {
  return text.startsWith("1: ") && text.split("\n").every((line) => /^(?:\d+:|\s*$)/.test(line));
}
