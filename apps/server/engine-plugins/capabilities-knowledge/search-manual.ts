// Finds the sections of the manual that match a question.

const MAX_SECTIONS = 4;
/** Words that are too common to tell sections apart. */
const COMMON_WORDS = new Set(
  "a an and app are as at be by can could do does for from get have how i if in into is it its make me my of on or please should that the there this to use velmora want was what when where which will with would you your".split(
    " ",
  ),
);

interface Section {
  title: string;
  text: string;
}

/** Returns the best sections as text, or a list of all sections when none fits. */
export function searchManual(pages: Readonly<Record<string, string>>, query: string): string {
  const sections = Object.values(pages).flatMap(sectionsOf);
  const words = wordsOf(query).filter((word) => !COMMON_WORDS.has(word));
  const scores = words.map((word) => scoresOf(sections, word));
  const found = sections
    .map((section, index) => ({ section, score: scores.reduce((sum, one) => sum + (one[index] ?? 0), 0) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_SECTIONS);
  if (found.length > 0) return found.map(({ section }) => section.text).join("\n\n");
  const titles = sections.map(({ title }) => `- ${title}`).join("\n");
  return `The manual says nothing about "${query}". It has these sections:\n${titles}`;
}

/** Splits a page into its headings, each with the text below it. */
function sectionsOf(page: string): Section[] {
  return page
    .split(/^(?=#{1,3} )/m)
    .map((text) => ({ title: /^#+ (.*)/.exec(text)?.[1] ?? "", text: text.trim() }))
    .filter(({ title, text }) => title !== "" && text.includes("\n"));
}

/** Scores each section for one word. A title counts more than text, and a rare word more than a common one. */
function scoresOf(sections: readonly Section[], word: string): number[] {
  const has = (text: string) => wordsOf(text).some((one) => one.startsWith(stemOf(word)));
  const scores = sections.map(({ title, text }) => (has(title) ? 3 : has(text) ? 1 : 0));
  const count = scores.filter((score) => score > 0).length;
  return scores.map((score) => score / Math.max(count, 1));
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** Cuts the ending, so that "file" finds "files" and "sign" finds "signing". */
const stemOf = (word: string): string => (word.length > 4 ? word.replace(/(ments?|ing|ed|es|s)$/, "") : word);
