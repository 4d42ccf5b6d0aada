/**
 * Removes the formatting of Markdown, and leaves only the names of links. "price_list", "C#" and "5 > 3" stay as they
 * are.
 */
export function withoutMarks(text: string): string {
  return text
    .replace(/\[([^[\]]*)\]\((?:(?!\]\()[^)])*\)/g, "$1")
    .replace(/^ *[#>]+ |[*`|]+|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gmu, "");
}
