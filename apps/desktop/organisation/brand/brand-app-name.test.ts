/*
 * Checks which places get the app's name, in which order and on which platform, by passing stubs
 * that write down each call. The Dock's reset is tested here too.
 */
import { expect, it } from "vitest";
import { applyBrandAppName } from "./brand-app-name.ts";
import { resetMacDockIcon } from "./brand-icon-darwin.ts";

/**
 * Returns the resulting name first and then the calls in order, so one array shows both.
 */
function apply(value: unknown, platform: NodeJS.Platform, updateDesktopAppName: boolean) {
  const steps: string[] = [];
  const name = applyBrandAppName(value, {
    fallbackName: "Velmora",
    platform,
    updateDesktopAppName,
    runtimeProcess: {
      // The title is assigned, not passed to a function, so a setter is needed to notice it.
      set title(title: string) {
        steps.push(`process ${title}`);
      },
    },
    app: { setName: (given) => steps.push(`app ${given}`) },
    applicationMenu: { setAppName: (given) => steps.push(`menu ${given}`) },
    window: { setTitle: (given) => steps.push(`window ${given}`) },
  });
  return [name, ...steps];
}

// The process title changes only on macOS, and neither it nor the app's name changes when the flag
// is false. The menu and the window get the name in every row.
it.each<[unknown, NodeJS.Platform, boolean, string[]]>([
  [" Acme ", "darwin", true, ["Acme", "process Acme", "app Acme", "menu Acme", "window Acme"]],
  ["Acme", "win32", true, ["Acme", "app Acme", "menu Acme", "window Acme"]],
  ["Acme", "linux", false, ["Acme", "menu Acme", "window Acme"]],
  [" ", "linux", true, ["Velmora", "app Velmora", "menu Velmora", "window Velmora"]],
  [null, "linux", false, ["Velmora", "menu Velmora", "window Velmora"]],
])("the name %s on %s reaches every place that shows it", (value, platform, updates, expected) => {
  expect(apply(value, platform, updates)).toEqual(expected);
});

it("a name ends after 64 letters", () => {
  expect(apply("a".repeat(80), "linux", false)[0]).toBe("a".repeat(64));
});

it("the Dock shows the stock icon again, or that of the bundle", () => {
  const icons: unknown[] = [];
  const dock = { setIcon: (icon: unknown) => void icons.push(icon) };
  const stock = new Uint8Array(1);
  resetMacDockIcon(dock, stock);
  resetMacDockIcon(dock, undefined);
  // A missing stock image becomes null, which restores the bundle's icon.
  expect(icons).toEqual([stock, null]);
  expect(() => resetMacDockIcon(undefined, stock)).toThrow("dock-unavailable");
});
