/** Without the signs of Markdown, of which "price_list", "C#" and "5 > 3" hold none, and with the names of links alone. */
export function withoutMarks(text: string): string {
  return text
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^ *[#>]+ |[*`|]+|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gmu, "");
}
