import { expect, onTestFinished, test, vi } from "vitest";
import { createClient } from "../server/client.ts";
import { Attachments } from "./attachments.ts";
import { createAttempt } from "./attempt.ts";
import { createInbox } from "./inbox.ts";
import { createStore } from "./state.ts";

test("a file that is not to go along is taken out again, also if it was still on its way", async () => {
  const store = createStore();
  const there: string[] = [];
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
    await new Promise(setImmediate);
  };
  const discard = (name: string) =>
    attachments.discard(store.get().attachments.filter((one) => one.name === name));
  const files = ["letter", "diary", "invoice"].map((name) => new File([], name));
  attachments.add("draft", files);
  discard("diary");
  await arrive();
  expect(there).toEqual(["letter", "invoice"]);
  discard("letter");
  expect(there).toEqual(["invoice"]);
  // The file has gone with its message, so it stays in the folder.
  attachments.remove(store.get().attachments);
  expect(there).toEqual(["invoice"]);
});

test("a file leaves the inbox into which it came, whichever workspace is shown by then", async () => {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (url: string, { method }: RequestInit) => {
    asked.push(`${method} ${new URL(url).pathname}`);
    return Response.json({ path: "notes.txt", items: [{ id: "n", path: "notes.txt" }] });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const store = createStore();
  const client = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
  const inbox = createInbox(store, { client }, createAttempt(store));
  store.set({ workspaceId: "first" });
  const file = await inbox.put(new File([], "notes.txt"));
  store.set({ workspaceId: "second" });
  if (file) inbox.takeOut(file);
  await vi.waitFor(() => expect(asked).toContain("DELETE /workspace/first/inbox/n"));
});
