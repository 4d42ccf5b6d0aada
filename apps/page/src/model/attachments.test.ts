/*
 * Checks how attached files come and go: which are copied, which are attached as they are, and
 * when a copy is deleted again. The first test gives Attachments a hand-made inbox whose files
 * arrive on command. The others run the real inbox over a stubbed fetch and judge it by the
 * requests it makes and the attachments it returns.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createClient } from "../server/client.ts";
import { Attachments } from "./attachments.ts";
import { createAttempt } from "./attempt.ts";
import { createInbox } from "./inbox.ts";
import { createStore } from "./state.ts";

test("a file that is not to go along is taken out again, also if it was still on its way", async () => {
  const store = createStore();
  const there: string[] = [];
  // Holds one resolver for each file on its way. A put stays pending until arrive calls its
  // resolver, so the test can act before the arrival.
  const arrivals: (() => void)[] = [];
  const attachments = new Attachments(
    store,
    { recall: () => "", keep: () => {} },
    {
      async put({ name, type }) {
        await new Promise<void>((resolve) => arrivals.push(resolve));
        there.push(name);
        return { name, type, url: `file:///${name}`, workspaceId: "a" };
      },
      takeOut: ({ name }) => void there.splice(there.indexOf(name), 1),
    },
  );
  const arrive = async () => {
    for (const arrival of arrivals.splice(0)) arrival();
    // Resolving only queues the rest of put and of the code that awaits it. By the next
    // setImmediate these promise steps have run.
    await new Promise(setImmediate);
  };
  const discard = (name: string) =>
    attachments.discard(store.get().attachments.filter((one) => one.name === name));
  const files = ["letter", "diary", "invoice"].map((name) => new File([], name));
  attachments.add("draft", files);
  // The entry has no file yet, so discard only removes it. The copy is taken out on arrival, when
  // its id is no longer in the store.
  discard("diary");
  await arrive();
  expect(there).toEqual(["letter", "invoice"]);
  // This file has arrived, so discard takes it out at once and no further arrival is needed.
  discard("letter");
  expect(there).toEqual(["invoice"]);
  // The file has gone with its message, so it stays in the folder.
  attachments.remove(store.get().attachments);
  expect(there).toEqual(["invoice"]);
});

test("a copy leaves the workspace for which it came, whichever workspace is shown by then", async () => {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (url: string, { method }: RequestInit) => {
    asked.push(`${method} ${new URL(url).pathname}`);
    return Response.json({ path: "/copies/notes.txt" });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const store = createStore();
  const client = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
  const inbox = createInbox(store, { client }, createAttempt(store));
  store.set({ workspaceId: "first" });
  const file = await inbox.put(new File([], "notes.txt"));
  // The switch comes between put and takeOut, so the deletion has to use the workspace noted with
  // the file, not the one in the store.
  store.set({ workspaceId: "second" });
  if (file) inbox.takeOut(file);
  await expect.poll(() => asked).toContain("DELETE /workspace/first/attached-files");
});

test("a file that comes before the server waits for it, and leaves again if it was discarded", async () => {
  const changes: string[] = [];
  vi.stubGlobal("fetch", async (_url: string, { method = "GET" }: RequestInit) => {
    if (method !== "GET") changes.push(method);
    return Response.json({ path: "/copies/notes.txt" });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const store = createStore();
  // The inbox keeps this object, not the client in it, so a client set later reaches the put that
  // waits.
  const connection: Parameters<typeof createInbox>[1] = { client: undefined };
  const inbox = createInbox(store, connection, createAttempt(store));
  const attachments = new Attachments(store, { recall: () => "", keep: () => {} }, inbox);
  store.set({ workspaceId: "w" });
  attachments.add("draft", [new File([], "notes.txt"), new File([], "diary.txt")]);
  attachments.discard(store.get().attachments.slice(1));
  expect(store.get()).toMatchObject({ attachments: [{ name: "notes.txt" }], notice: undefined });
  connection.client = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
  await expect.poll(() => store.get().attachments[0]?.file).toMatchObject({ name: "notes.txt" });
  // Both files are sent, since diary.txt was already on its way when discarded. Its arrival then
  // causes the single DELETE, and notes.txt stays.
  await expect.poll(() => changes).toEqual(["POST", "POST", "DELETE"]);
});

test("a file of the workspace is attached itself, and one from elsewhere as a copy", async () => {
  const asked = vi.fn(async (_url: string, _init: RequestInit) => Response.json({ path: "/copies/b.txt" }));
  vi.stubGlobal("fetch", asked);
  onTestFinished(() => void vi.unstubAllGlobals());
  const store = createStore();
  const workspace = { id: "w", name: "", path: "/home/me/docs", folder: "/data/docs" };
  store.set({ workspaceId: "w", workspaces: [workspace] });
  const client = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
  const inbox = createInbox(store, { client }, createAttempt(store), ({ name }) => name);
  const put = (path: string) => inbox.put(new File([], path));
  const own = await put("/home/me/docs/Büro/a.txt");
  // The person's path /home/me/docs is swapped for the workspace's folder /data/docs, and the ü is
  // percent-encoded as its two UTF-8 bytes.
  expect(own).toMatchObject({ isOwn: true, url: "file:///data/docs/B%C3%BCro/a.txt" });
  // A bare backslash in a file URL would be read as a slash, and so name a file b.txt in a folder
  // a.
  expect(await put("/home/me/docs/a\\b.txt")).toMatchObject({ url: "file:///data/docs/a%5Cb.txt" });
  if (own) inbox.takeOut(own);
  // Taking out the workspace's own file must delete nothing, as it is the person's original.
  expect(asked).not.toHaveBeenCalled();

  const copy = { url: "file:///copies/b.txt" };
  // This folder's name merely begins like /home/me/docs, so comparing the start of the text
  // without a separator would wrongly match.
  expect(await put("/home/me/docs too/b.txt")).toMatchObject(copy);
  expect(await inbox.put(new File([], "/data/docs/pasted.png"), false)).toMatchObject(copy);
  // For a remote workspace, even a path under its folder gives a copy.
  store.set({ workspaces: [{ ...workspace, isRemote: true }] });
  expect(await put("/data/docs/b.txt")).toMatchObject(copy);
});
