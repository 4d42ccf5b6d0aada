import { expect, test } from "vitest";
import { answerForActor } from "./viewer-answers.ts";

const shownTo = async (scope: "viewer" | "collaborator", path: string) => {
  const actor = { type: "remote", scope } as const;
  return (await answerForActor(actor, path, new Response("key"), () => "hidden")).text();
};

test.each([
  ["/opencode/config", "hidden"],
  ["/opencode/config/providers", "hidden"],
  ["/opencode/global/config", "hidden"],
  ["/opencode/api/provider", "hidden"],
  ["/opencode/api//%63onfig/", "hidden"],
  ["/opencode/session/config", "key"],
  ["/opencode/configuration", "key"],
])("a viewer who reads %s sees: %s", async (path, text) => {
  expect(await shownTo("viewer", path)).toBe(text);
  expect(await shownTo("collaborator", path)).toBe("key");
});
