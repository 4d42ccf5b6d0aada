/*
 * Checks that a tool's name leads to the title of its connection, and that this title reaches the
 * words shown to the person.
 */
import { expect, it } from "vitest";
import { describePermission } from "../cards/permission-words.ts";
import { connectionToolFinder } from "./connection-tools.ts";

it("names a tool of the organisation's connection as people know it, and asks once for all", async () => {
  const name = "tidewell-direct-googl-271256";
  // The first read fails, the second succeeds. "mail_send" lacks the prefix and uses up neither,
  // so the failure meets the next call, and both tools in the loop share the second answer.
  const answers = [new Error("Away"), { items: [{ name: "own" }, { name, title: "Google (Sales)" }] }];
  const find = connectionToolFinder(async () => {
    const answer = answers.shift();
    return answer instanceof Error ? Promise.reject(answer) : answer;
  });
  expect(await find("mail_send")).toBeUndefined();
  expect(await find(`${name}_send_mail`)).toBeUndefined();
  for (const tool of ["send_mail", "list"]) {
    const connectionTool = await find(`${name}_${tool}`);
    const request = {
      id: "",
      conversationId: "",
      permission: `${name}_${tool}`,
      patterns: ["*"],
      always: [],
    };
    const { title } = describePermission({
      ...request,
      command: "",
      file: "",
      changes: [],
      input: {},
      ...(connectionTool && { connectionTool }),
    });
    expect(title).toBe(`The agent wants to use "${tool}" of Google (Sales)`);
  }
});
