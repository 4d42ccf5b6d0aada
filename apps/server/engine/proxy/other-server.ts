// A workspace on another computer: what its server says to this one is not always meant for this one's client.
import { ApiError } from "@tidewell/base/errors.ts";
import { isExpectedRequestCancellation } from "../../platform/log/telemetry.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { discardBody } from "../calls/request.ts";

/** A client that were told 401 would take its own login for refused, and ask the person for another one. */
export async function askOtherServer(
  { name }: WorkspaceInfo,
  request: Request,
  send: () => Promise<Response>,
): Promise<Response> {
  const response = await send().catch((error) => {
    const isAnswer = error instanceof ApiError && error.code !== "opencode_unreachable";
    if (isAnswer || isExpectedRequestCancellation(error, request.signal)) throw error;
    throw new ApiError(502, "remote_workspace_unreachable", `The server of "${name}" can't be reached.`);
  });
  if (response.status !== 401) return response;
  discardBody(response);
  throw new ApiError(
    502,
    "remote_workspace_refused",
    `The server of "${name}" refuses the saved login. Add the workspace again with a valid one.`,
  );
}
