import { expect, test } from "vitest";
import { Attachments } from "./attachments.ts";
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
        return { name, type, url: `file:///${name}` };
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
  // Gone with its message.
  attachments.remove(store.get().attachments);
  expect(there).toEqual(["invoice"]);
});
