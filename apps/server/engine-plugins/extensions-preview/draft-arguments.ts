// Turns arguments of the cloud's capability for Gmail drafts into arguments of the server's own action.
import { isRecord, isText, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";

const CONNECTION = /^(google-workspace|emc_[A-Za-z0-9]+)(?=[:./]|$)/;
/** How deep a call may wrap the draft. */
const MAX_DEPTH = 4;

/** Reads the draft. Returns undefined if the call is for another capability or attaches no files. */
export function readDraft(args: JsonRecord): JsonRecord | undefined {
  const name = nonBlank(args.name) ?? "";
  if (!/gmail/i.test(name) || !/draft/i.test(name)) return undefined;
  const draft = findDraft(args);
  const paths = pathsOf(draft?.attachments);
  if (!draft || paths.length === 0) return undefined;
  return {
    to: addresses(draft.to) ?? "",
    cc: addresses(draft.cc),
    bcc: addresses(draft.bcc),
    subject: draft.subject ?? "",
    body: draft.body ?? draft.text ?? "",
    threadId: draft.threadId,
    connectionId: CONNECTION.exec(name)?.[1],
    paths,
  };
}

/** Finds the record with the attachments, which is the arguments themselves or one within them. */
function findDraft(value: unknown, depth = 0): JsonRecord | undefined {
  if (!isRecord(value) || depth > MAX_DEPTH) return undefined;
  if (Array.isArray(value.attachments)) return value;
  for (const member of Object.values(value)) {
    const found = findDraft(member, depth + 1);
    if (found) return found;
  }
  return undefined;
}

/** Reads the paths of the attachments. Each attachment is a path, or a record that has one. */
function pathsOf(attachments: unknown): string[] {
  if (!Array.isArray(attachments)) return [];
  return attachments.flatMap((one) => {
    const path = isRecord(one) ? [one.path, one.filePath, one.file, one.filename].find(isText) : one;
    return nonBlank(path) ?? [];
  });
}

function addresses(value: unknown): string | undefined {
  return Array.isArray(value) ? value.filter(isText).join(", ") : nonBlank(value);
}
