import { expect, it } from "vitest";
import { BrowserMenus, type MenuActions } from "./menus.ts";

it("does what was chosen, unless another menu has come meanwhile", async () => {
  const open: { labels: string[]; choose(label: string | null): void }[] = [];
  const done: unknown[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      done.push([name, ...args]);
  const actions: MenuActions = {
    openTab: note("openTab"),
    openOutside: note("openOutside"),
    copyText: note("copyText"),
    paste: note("paste"),
    closeTab: note("closeTab"),
    closeOthers: note("closeOthers"),
    reload: note("reload"),
    step: note("step"),
  };
  const menus = new BrowserMenus(
    {
      show: ({ items }) =>
        new Promise((resolve) => {
          const labels = items.map((item) => (item.type === "item" ? item.label : "-"));
          open.push({ labels, choose: (label) => resolve(label && String(labels.indexOf(label))) });
        }),
      close: () => {},
    },
    actions,
  );
  const point = { x: 1, y: 2 };
  const first = menus.forLink("https://a.test/", "one", point);
  const second = menus.forLink("https://b.test/", "one", point);
  open[0]?.choose("Open Link in New Tab");
  open[1]?.choose("Copy Link Address");
  await Promise.all([first, second]);
  expect(done).toEqual([["copyText", "https://b.test/"]]);
  const third = menus.forLink("https://c.test/", "one", point);
  menus.close();
  open[2]?.choose("Copy Link Address");
  await third;
  expect(done).toHaveLength(1);
});
