/*
 * Checks what the rewriting makes of front matter that is no YAML, of tool lists with "*", and of
 * overlong input. `source` wraps a head into a component. The rewritten text is parsed again, so
 * the tests compare data, not the exact quoting.
 */
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { expect, it } from "vitest";
import { agentText, allowedTools, commandText } from "./component-text.ts";

const source = (head: string) => ({
  name: "one",
  text: `---\n${head}\n---\nBody: x\n`,
  title: "One",
  description: null,
});

it.each([
  ["argument-hint: [pr-number] [priority]\ndescription: Review", "Review"],
  ["description: `npm audit` and fix", "`npm audit` and fix"],
  ["description: Use when: asked\r", "Use when: asked"],
  ['description: "quoted" and more', '"quoted" and more'],
  ["description: >\n  Over two\n  lines\nargument-hint: [a] [b]", "Over two lines\n"],
  ["description: Use it:\n\n<example>\nuser: Hi\n</example>\nuser: Ho\nmodel: sonnet", "Use it: <example>"],
])("takes what is no YAML for text: %j", (head, description) => {
  // Keys such as `argument-hint`, `user` and `model` must be gone, as a command keeps only its
  // name and description.
  const { data, body } = parseFrontmatter(commandText(source(head)));
  expect(data).toEqual({ name: "one", description });
  expect(body).toBe("Body: x\n");
});

it("gives an agent that names all tools no more than others have", () => {
  // The bare `*` is no YAML, as it starts an alias, so that head is quoted before its tools are
  // read.
  for (const head of ["tools: *", 'tools: "*"', "tools: Read, *"]) {
    const agent = source(`${head}\ndescription: Does all`);
    expect(parseFrontmatter(agentText(agent)).data).toEqual({ description: "Does all" });
    expect(allowedTools(agent.text)).toEqual([]);
  }
});

it("doesn't try the lines of endless front matter one by one", () => {
  expect(() => commandText(source("a: b: c\n".repeat(10_000)))).toThrow("must not be longer");
});
