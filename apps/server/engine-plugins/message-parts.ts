// Reads and makes the parts of the engine's messages, as far as plugins need them.
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

/**
 * The engine sends no file of this type to a provider, neither with a turn nor for a title: it takes the file as read
 * already.
 */
export const READ_ALREADY = "text/plain";

export interface ToolAnswer {
  text: string;
  /** The answer's file parts. */
  files: JsonRecord[];
}

/**
 * Returns the answer of a finished call. Returns undefined for other parts, and for answers that the model no longer
 * gets.
 */
export function toolAnswer({ type, state }: JsonRecord): (ToolAnswer & { args: JsonRecord }) | undefined {
  const { status, time, input, output, attachments } = ensurePlainObject(state);
  const isCleared = ensurePlainObject(time).compacted !== undefined;
  if (type !== "tool" || status !== "completed" || isCleared) return undefined;
  const files = Array.isArray(attachments) ? attachments.filter(isRecord) : [];
  return { args: ensurePlainObject(input), text: asText(output), files };
}

export function changeAnswer(part: JsonRecord, { text, files }: ToolAnswer): JsonRecord {
  return { ...part, state: { ...ensurePlainObject(part.state), output: text, attachments: files } };
}

/**
 * Makes a text for the model that the person has not written. Parts are ordered by id: this one follows the given part.
 */
export function notePart({ id, sessionID, messageID }: JsonRecord, text: string): JsonRecord {
  return { id: `${id}_note`, sessionID, messageID, type: "text", synthetic: true, text };
}

/** Whether the part stands for all that was summed up. It is in the first message that a request still has. */
export const isSummaryMark = ({ type }: JsonRecord): boolean => type === "compaction";
