import { once } from "node:events";
import { createServer } from "node:http";
import { expect, onTestFinished, test } from "vitest";
import {
  parseTidewellWorkspaceIdFromUrl,
  requireAcceptedToken,
  selectTidewellWorkspaceForConnection,
  stripTidewellWorkspaceMount,
  tidewellRemoteWorkspaceId,
  withoutRedirect,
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
  // Otherwise the id could also mean a folder of this computer.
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

test("a server that sends everybody to https is asked there, and one that leads elsewhere is not followed", async () => {
  const server = createServer(({ url, headers }, response) => {
    const location = url?.startsWith("/own") ? `https://${headers.host}${url}` : "https://other.example/";
    response.writeHead(url?.startsWith("/none") ? 404 : 301, { location }).end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  const { port } = Object(server.address());
  const at = (path: string, scheme = "http") => `${scheme}://127.0.0.1:${port}${path}`;
  expect(await withoutRedirect(at("/own"))).toBe(at("/own", "https"));
  for (const path of ["/other", "/none"]) expect(await withoutRedirect(at(path))).toBe(at(path));
  // A server that speaks plain HTTP at an https address is a mistake in the address, not a server that is switched off.
  const host = { hostUrl: at("/own", "https"), token: "" };
  await expect(requireAcceptedToken(host)).rejects.toThrow("discovery failed");
});
