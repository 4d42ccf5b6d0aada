// Message boxes drawn by a separate browser, where the system has no program for them. They work even when the
// profile's folder or its browser has failed.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";
import { closePartitions, openPartition } from "../open-partitions.ts";
import type { ShellHost } from "../partition.ts";
import { createWindow, type WindowHost } from "../window.ts";
import type { MessageBox } from "./dialogs.ts";
import { askIn } from "./window-box.ts";
import { tieWindow } from "./x-window.ts";

const SIZE = { width: 520, height: 340 };

/** The browsers whose boxes are on screen. */
const open = new Set<ShellHost>();

const NO_ROOM = ["ENOSPC", "EDQUOT", "EROFS"];
const MEMORY = "/dev/shm";

export function showOwnBox(box: MessageBox, app: ShellHost): Promise<number> {
  return showFrom(tmpdir(), box, app).catch((error) => {
    // The disk may be full, which the box may be about to say.
    if (!NO_ROOM.includes(errorCode(error) ?? "")) throw error;
    return showFrom(MEMORY, box, app);
  });
}

async function showFrom(place: string, box: MessageBox, app: ShellHost): Promise<number> {
  const userData = await mkdtemp(join(place, "message-box-"));
  const { appName, headless } = app;
  const processOf = (owner: ShellHost) => openPartition("app", owner).processId;
  const host = {
    ...{ userData, appName, headless },
    switchesFor: (partition: string) =>
      new Map([...app.switchesFor(partition), ["window-size", `${SIZE.width},${SIZE.height}`]]),
    windowOpened() {
      const box = processOf(host);
      if (box !== undefined) void tieWindow(box, () => processOf(app));
    },
  };
  open.add(host);
  try {
    return await askInWindow(box, host);
  } finally {
    await takeAway(host);
  }
}

/** Closes all boxes, for a program that ends and waits for no answer any more. */
export async function closeOwnBoxes(): Promise<void> {
  await Promise.all([...open].map(takeAway));
}

async function takeAway(host: ShellHost): Promise<void> {
  await closePartitions(host);
  await rm(host.userData, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  open.delete(host);
}

export async function askInWindow(box: MessageBox, host: WindowHost): Promise<number> {
  const window = await createWindow({ host, title: box.title || host.appName, ...SIZE });
  await window.page.load("data:text/html,<!doctype html>");
  await window.show();
  return askIn(window, box);
}
