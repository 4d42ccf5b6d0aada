// Where engines list the permission and question requests that wait for a reply, and in what form.
import { isRecord } from "@tidewell/base/values.ts";

/** Engine versions differ in which of these they offer. */
export const PENDING_REQUEST_PATHS = [
  "/permission",
  "/question",
  "/api/permission/request",
  "/api/question/request",
];

/** The members by which events and answers name such a request. */
export const REQUEST_ID_KEYS = ["requestID", "requestId", "permissionID", "questionID"];

const LIST_KEYS = ["items", "permissions", "questions", "requests"];

/** The items of a pending list, and under which member of the answer they stand. */
export function pendingPayloadItems(payload: unknown): { key?: string; items: unknown[] } {
  if (Array.isArray(payload)) return { items: payload };
  if (isRecord(payload)) {
    for (const key of LIST_KEYS) {
      const items = Object.hasOwn(payload, key) ? payload[key] : undefined;
      if (Array.isArray(items)) return { key, items };
    }
  }
  return { items: [] };
}
