/*
 * Sends zoom factors through the same invoke function that serves commands by name, with a fake
 * page behind it. It checks the answer, the factor that reaches the page, and that places are
 * measured again only after a zoom that worked.
 */
import { expect, it, vi } from "vitest";
import { createDesktopInvoke } from "../bridge/command-channel.ts";
import { fileCommands } from "./commands.ts";

it("zooms the asking page, which then measures its places anew", async () => {
  const invalidateBounds = vi.fn();
  const setZoom = vi.fn(async (factor: number) => {
    if (factor > 5) throw new Error("Too large");
  });
  const nothing = async () => [];
  const handlers = fileCommands({
    app: { userData: "/profile" },
    desk: { openPath: async () => {}, showInFolder: async () => {} },
    store: { listLocalWorkspacePaths: nothing, listRemoteWorkspaceUrlPrefixes: nothing },
    withOwnWork: (_project, _path, write) => write(),
    invalidateBounds,
  });
  const zoom = (factor: unknown) =>
    Reflect.apply(createDesktopInvoke(handlers), undefined, [
      { page: { setZoom } },
      "__setZoomFactor",
      factor,
    ]);
  // The first five fail the command's own check. 9 passes it, and the fake page throws.
  for (const factor of [0, -1, "x", undefined, Number.POSITIVE_INFINITY, 9])
    expect(await zoom(factor)).toBe(false);
  expect(invalidateBounds).not.toHaveBeenCalled();
  // Text that reads as a number is accepted, and reaches the page as a number.
  expect(await zoom("1.5")).toBe(true);
  expect(setZoom).toHaveBeenLastCalledWith(1.5);
  expect(invalidateBounds).toHaveBeenCalledOnce();
});
