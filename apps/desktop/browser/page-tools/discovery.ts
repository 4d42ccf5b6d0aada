// Finds the tools that a tab's frames offer. Frames are read side by side, and one that fails or hangs offers none.
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Frame } from "../../shell/index.ts";
import { frameOrigin, type SanitizedSiteTool, sanitizeSiteTool, toolName } from "./descriptor.ts";
import { resultError } from "./failure.ts";
import { MAX_TOOLS_PER_FRAME, type ToolPage } from "./frame-scripts.ts";

export interface FoundTool extends SanitizedSiteTool {
  frame: Frame;
}

export interface Discovery {
  tools: FoundTool[];
  /** The other tools, each with the reason why it was refused. */
  rejectedTools: object[];
}

export interface FrameAccess {
  isEligible(frame: Frame): Promise<boolean>;
  readTools(page: ToolPage, frame: Frame): Promise<unknown>;
}

const MAX_FRAMES_PER_TAB = 64;
const MAX_TOOLS_PER_TAB = 128;

/** Returns the frames to search for tools, the main one first. */
export function listFramesForTab(page: ToolPage | undefined): readonly Frame[] {
  return page?.frames.slice(0, MAX_FRAMES_PER_TAB) ?? [];
}

export async function discoverTools(page: ToolPage, access: FrameAccess): Promise<Discovery> {
  const frames = listFramesForTab(page);
  const eligible = await Promise.all(frames.map((frame) => access.isEligible(frame)));
  const read = await Promise.all(
    frames
      .filter((_, at) => eligible[at])
      .map(async (frame) => ({ frame, tools: await access.readTools(page, frame).catch(() => undefined) })),
  );
  const found: Discovery = { tools: [], rejectedTools: [] };
  for (const { frame, tools } of read) {
    for (const raw of Array.isArray(tools) ? tools.slice(0, MAX_TOOLS_PER_FRAME) : []) {
      if (found.tools.length === MAX_TOOLS_PER_TAB) return found;
      add(found, raw, frame);
      // Let other work go on: a site can make each tool cost a few milliseconds.
      await nextTurn();
    }
  }
  return found;
}

function add({ tools, rejectedTools }: Discovery, raw: unknown, frame: Frame): void {
  try {
    tools.push({ ...sanitizeSiteTool(raw, frame), frame });
  } catch (error) {
    const origin = frameOrigin(frame) ?? null;
    rejectedTools.push({ name: toolName(raw) ?? null, origin, ...resultError(error) });
  }
}
