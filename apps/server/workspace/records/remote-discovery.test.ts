import { expect, test } from "vitest";
import {
  parseTidewellWorkspaceIdFromUrl,
  selectTidewellWorkspaceForConnection,
  stripTidewellWorkspaceMount,
  tidewellRemoteWorkspaceId,
} from "./remote-discovery.ts";

test.each([
  ["https://a.example/workspace/ws_1", "ws_1", "https://a.example"],
  ["https://a.example/base/w/ws%201/opencode?x=1", "ws 1", "https://a.example/base?x=1"],
  ["https://a.example/w/x/workspace/y/", "y", "https://a.example/w/x"],
  ["https://a.example/workspace", null, "https://a.example/workspace"],
  ["https://a.example//", null, "https://a.example"],
  ["https://a.example/w/%ZZ", "%ZZ", "https://a.example"],
  ["a.example/w/ws_1?x=1", "ws_1", "a.example"],
  ["  ", null, null],
  [undefined, null, null],
])("%s names the workspace %s of %s", (input, id, host) => {
  expect(parseTidewellWorkspaceIdFromUrl(input)).toBe(id);
  expect(stripTidewellWorkspaceMount(input)).toBe(host);
});

test("folders of the same path on two computers are two workspaces, however each is named", () => {
  const ids = [
    tidewellRemoteWorkspaceId("https://a.example", "ws_1"),
    tidewellRemoteWorkspaceId("https://a.example/workspace/ws_1"),
    tidewellRemoteWorkspaceId("https://b.example", "ws_1"),
  ];
  expect(ids[0]).toBe(ids[1]);
  expect(ids[0]).not.toBe(ids[2]);
  // Else the id would stand for a folder of this computer as well.
  expect(ids.join()).not.toContain("ws_1");
});

test("a wanted directory is matched or nothing is; without one the active workspace is meant", () => {
  const items = [{ id: "a", path: "/a" }, { id: "b", opencode: { directory: "C:\\b\\" } }, "noise"];
  const select = (directory?: string, activeId?: string) =>
    selectTidewellWorkspaceForConnection({ items, activeId }, directory)?.id;
  expect([select("/a/"), select("C:/b"), select("/c")]).toEqual(["a", "b", undefined]);
  expect([select(undefined, "b"), select(undefined, "c"), select()]).toEqual(["b", "a", "a"]);
  expect(selectTidewellWorkspaceForConnection([], "/a")).toBeNull();
});
