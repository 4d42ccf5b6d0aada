import { expect, test } from "vitest";
import { markUnusualLine } from "./unusual-lines.ts";

const isMarked = (command: string) => {
  const args = { command };
  markUnusualLine(args);
  return args.command !== command;
};

test.each([
  "ls",
  "cd app && npm test 2>&1 | tail -20; echo $?\n",
  'git add . && git commit -m "It\'s (done); yes"',
  "find . -name '*.ts' -exec grep -l \"$HOME\" {} + > found.txt &",
])("'Always allow' for the commands covers a usual line: %j", (line) => {
  expect(isMarked(line)).toBe(false);
});

/** In each of them the engine finds no command, or misses what runs. */
test.each([
  [
    "> a",
    "ls; > a",
    "1>a",
    "ls && 2> a",
    "cd . > a",
    "cd a",
    "cd . && > a",
    "&> a",
    "\t> a",
    "\n> a",
    "# a\n> a",
  ],
  ["[[ 'a[$(rm b)]' -eq 0 ]]", "(( 1 ))", "( > a )", "{ > a; }", "! > a", "f () { > a; }; f", "", ")"],
  [
    "if [[ a ]]; then > a; fi",
    "while > a; do break; done",
    "for a in b; do > a; done",
    "case a in a) > a;; esac",
  ],
  ["a=1", "a=$(<b)", "export a", "unset 'a[$(rm b)]'", "declare''  'a[$(rm b)]=1'", "Unset a"],
  [
    "rm a $: a[1]",
    "rm a == << local",
    "rm a 1# ! ^ ]]",
    "in $?2 | ls a {}",
    "rm a\r\n> b",
    "\u00a0ls",
    "ls\u2003> a",
    "ls \\",
    "$a b",
  ],
  ["cat <<E\n$(rm b)\nE", "`rm b`", "ls `rm b`", 'ls "$(rm b)"', "ls $'a' (", "_=tidewell-0f :; > a"],
])("the engine asks about the whole of %j", (...lines) => {
  expect(lines.filter((line) => !isMarked(line))).toEqual([]);
});

test("a long line is soon told", () => {
  const start = performance.now();
  for (const part of ["ls ", 'ls "', "a|", " ", "a", '"a$(', "> ", "a;\n"])
    isMarked(`ls${part.repeat(100_000)}(`);
  expect(performance.now() - start).toBeLessThan(5000);
});
