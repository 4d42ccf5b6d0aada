/*
 * Checks which command lines `markUnusualLine` leaves alone and which it changes. The first table
 * holds everyday lines that must come through unchanged, the second holds groups of lines that
 * must each be marked. Both go through `isMarked`, which sees nothing but whether the command
 * differs afterwards. The last test feeds very long lines to the same function, as its patterns
 * repeat within repeats and could backtrack for long.
 */
import { expect, test } from "vitest";
import { markUnusualLine } from "./unusual-lines.ts";

/**
 * `markUnusualLine` returns nothing and writes into its argument, so each call gets an object of
 * its own.
 */
const isMarked = (command: string) => {
  const args = { command };
  markUnusualLine(args);
  return args.command !== command;
};

// "cd .." passes without a command, as a plain `cd` is allowed. In "cd app && npm test", the
// pattern skips "cd app &&" and finds `npm`.
test.each([
  "ls",
  "cd ..",
  "cd app && npm test 2>&1 | tail -20; echo $?\n",
  "git add . && git commit -m \"$(cat <<'EOF'\nIt's (done); yes\nEOF\n)\"",
  "find . -name '*.ts' -exec grep -l \"$HOME\" {} \\; > found.txt &",
  "grep -E \"a\\|b$|c\" src; sed 's/ *$//' a.txt",
  "cat > notes.md <<'EOF'\n# 1# It's $, `code`\nEOF",
  "# The tests\nNODE_ENV=test CI='a b' npm test",
  'for f in "my files"/*.csv; do\n\twc -l "$f"; done',
  "for i in $(seq 3); do echo $i; done",
  "if [ ! -f a ]; then npm ci; fi",
  "[[ -d a ]] || mkdir a",
  'export PATH="$HOME/bin:$PATH" && (cd "a b" && ls)',
  "VERSION=$(node -v); echo $VERSION",
  `[[ $n -gt 3 ]] && echo $((n+1)) \${a:0:3}`,
  '"./my tool" x',
  "cd a && './my tools'/b\\ c x",
  "cd my\\ files \\\n && [ $a == b ] && ls",
])("'Always allow' for the commands covers a usual line: %j", (line) => {
  expect(isMarked(line)).toBe(false);
});

/** In each of them the engine finds no command, or could miss it. */
test.each([
  ["> a", "1>a", "cd . > a", "cd . && > a", "&> a", "\t> a", "\n> a", "# a\n> a", "\\\n> a", "\\ > a"],
  ["[[ 'a[$(rm b)]' -eq 0 ]]", "[[ a && ls ]] > b", "(( 1 ))", "((ls )) > a", "( > a )", "{ > a; }", "! > a"],
  ["f () { > a; }; f", "ls () { > a; }; > b", "a=(\nls b\n); > c", ")"],
  [
    "if [[ a ]]; then > a; fi",
    "while > a; do break; done",
    "for a in b; do > a; done",
    "case a in a) > a;; esac",
    "case a in\nls | a) > a;; esac",
  ],
  ["a=$(<b)", "a=1 > b", "export a > b", "unset 'a[$(rm b)]'", "declare''  'a[$(rm b)]=1'"],
  ["rm a $: export", "rm a 1# unset", "rm a $' \\'' $: export '", "rm a `` [ <*", "# it's\nrm b $, local '"],
  ["\u00a0ls", "$a b", "`rm b`", '"$a" b', "\\  > a"],
  // The engine takes the second line for a part of the first.
  ["export a=\\ \nls > b", "for a in \\\t\ndo ls > b; done", "cd a\\\r\nls > b", "export a=\\\n\nls > b"],
  ["export a=$\nls > b", "cd ==\nls > b", "cd a =~\nls > b", "[ + ]\nls > b", "[[ -- ]]\nls > b"],
  // The shell runs programs that hide in texts.
  ["a=$'b[\\x24(rm c)]'; [[ a -eq 0 ]]", "a=$'b[\\x24(rm c)]'; RANDOM=$a", `a='\\x24(rm b)'; b=\${a@P}`],
  [`b=\${PATH:a}`, `b=\${!a}`, 'b="$[a]"', "[[ -v $a ]]", `export b=\${a@P}`],
  // What looks like a command belongs to a text.
  [`a=\${b+ ;ls } ; > c`, `a="\${b+" ls "}"; > c`, `a="\${b#'}" ls "'}"; > c`, 'a="$[ 1" ls "]"; > c'],
  ['a=b\\\n#"\nls "; > c', 'a=\\ #"\nls "; > c'],
  // The mark of another line.
  ["_=tidewell-0f :; > a", "_=tidewell-0f rm b", "ls; _=tidewell-0f rm b"],
])("the engine asks about the whole of %j", (...lines) => {
  // Each row's lines arrive as separate arguments. Comparing the unmarked ones with an empty list
  // makes a failure name every line that slipped through.
  expect(lines.filter((line) => !isMarked(line))).toEqual([]);
});

test("a long line is judged quickly", () => {
  // The processor's time, as a busy machine may take far longer.
  const before = process.cpuUsage();
  // Makes 13 × 5 = 65 lines of up to about 500,000 characters. The final "(" keeps a word right
  // before it from counting as a command, which forces the pattern to try other ways.
  for (const part of ["ls ", 'ls "', "a|", " ", "a", '"a$(', "> ", "a;\n", "cd a;", "a=", "$'", "[ ", "$("])
    for (const start of ["ls", "cd a ", "[ ", "a=${", '"']) isMarked(`${start}${part.repeat(100_000)}(`);
  // Microseconds: five seconds for all 65 lines together.
  expect(process.cpuUsage(before).user).toBeLessThan(5_000_000);
});
