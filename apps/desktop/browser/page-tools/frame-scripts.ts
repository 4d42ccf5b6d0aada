// Scripts that run beside a site's own to read, use and stop its tools. The site can change their answers, so these are
// not to be trusted.
import { callOf, type Frame, type Page } from "../../shell/index.ts";
import { WebMcpBrokerError } from "./failure.ts";

export type ToolPage = Pick<Page, "url" | "destroyed" | "frames" | "runInFrame">;

export interface SiteToolCall {
  callId: string;
  name: string;
  input: unknown;
  /** Origin and digest of the tool that the person was asked about. The script runs no other. */
  expectedOrigin: string;
  expectedDigest: string;
}

export const MAX_TOOLS_PER_FRAME = 32;
export const MAX_RESULT_BYTES = 256 * 1024;
/** Limit for all tools of a frame together. Tools that keep to their own limits can't reach it. */
const MAX_LIST_LENGTH = 4 * 1024 * 1024;

export async function readWebMcpToolsFromFrame(page: ToolPage, frame: Frame): Promise<unknown> {
  const script = callOf("site-tools/list.js", MAX_TOOLS_PER_FRAME, MAX_LIST_LENGTH);
  return JSON.parse(String(await page.runInFrame(frame, `/* TIDEWELL_WEBMCP_LIST */ ${script}`)));
}

export async function executeWebMcpToolInFrame(
  page: ToolPage,
  frame: Frame,
  call: SiteToolCall,
): Promise<unknown> {
  const script = executeScript({ ...call, maxLength: MAX_RESULT_BYTES });
  // The person has just agreed to the run, so it counts as their gesture.
  const options = { userGesture: true, sameDocument: true };
  const result = await page.runInFrame(frame, `/* TIDEWELL_WEBMCP_EXECUTE */ ${script}`, options);
  if (typeof result === "number") throw resultTooLarge();
  return result;
}

export async function cancelWebMcpToolInFrame(page: ToolPage, frame: Frame, callId: string): Promise<void> {
  const script = executeScript({ callId, cancel: true });
  await page.runInFrame(frame, `/* TIDEWELL_WEBMCP_CANCEL */ ${script}`, { sameDocument: true });
}

export function resultTooLarge(): WebMcpBrokerError {
  return new WebMcpBrokerError("result_too_large", "The website returned a WebMCP result that is too large.");
}

function executeScript(request: object): string {
  return callOf("site-tools/execute.js", JSON.stringify(request));
}
