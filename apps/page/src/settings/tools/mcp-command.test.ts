/*
 * Runs readCommand on lines that split into words, on variables before the program, and on lines
 * it refuses with a telling message.
 */
import { expect, test } from "vitest";
import { readCommand } from "./mcp-command.ts";

// In the third line A=1 comes after the program, so it stays an argument, and the lone backslash
// before a blank vanishes.
test.each([
  [" npx  -y My\\ Files ", ["npx", "-y", "My Files"]],
  [`run "a \\"b\\" \\d" 'c \\ $HOME'd`, ["run", 'a "b" \\d', "c \\ $HOMEd"]],
  ["run A=1 \\ --key=b 5$", ["run", "A=1", "--key=b", "5$"]],
  ['run C:\\Users\\me "D:\\My Files\\"', ["run", "C:\\Users\\me", "D:\\My Files\\"]],
])("%s is read as a terminal reads it", (line, command) => {
  expect(readCommand(line)).toEqual({ command });
});

test("variables before the program are its environment", () => {
  expect(readCommand(`A=1 KEY="b =c" EMPTY= run`)).toEqual({
    command: ["run"],
    environment: { A: "1", KEY: "b =c", EMPTY: "" },
  });
});

test.each([
  ["run 'a", "lacks its end"],
  ["A=1", "no program"],
  ["run ~/notes", "home folder"],
  ['KEY="$TOKEN" run', "$TOKEN"],
  ["cd x && run", "understands &"],
])("%s is refused", (line, why) => {
  expect(() => readCommand(line)).toThrow(why);
});
