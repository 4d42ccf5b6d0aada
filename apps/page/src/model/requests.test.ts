/*
 * Checks that a request counts for its own conversation and for those above it by `parentId`, but
 * not for those below or beside it.
 */
import { expect, test } from "vitest";
import { requestsHere } from "./requests.ts";

test("a conversation shows what those ask to which it has given work, and nothing of others", () => {
  // `circle` and `ring` name each other as parent, so a walk upwards must remember where it has
  // been, or it would never end.
  const parents = { main: "", part: "main", detail: "part", other: "", circle: "ring", ring: "circle" };
  const conversations = Object.entries(parents).map(([id, parentId]) => ({
    id,
    title: id,
    updated: 0,
    ...(parentId && { parentId }),
  }));
  const requests = ["main", "detail", "other", "circle", "unlisted"].map((id) => ({ conversationId: id }));
  const here = (conversationId: string) =>
    requestsHere(requests, { conversationId, conversations }).map((request) => request.conversationId);
  expect(["main", "part", "detail", "ring", "unlisted"].map(here)).toEqual([
    ["main", "detail"],
    ["detail"],
    ["detail"],
    ["circle"],
    ["unlisted"],
  ]);
});
