// What the agent names when it acts on something in a page.
import type { Frame } from "../../shell/index.ts";

export interface ElementRef {
  frame: Frame;
  /** The document in which the element was seen. */
  documentId: string;
  /** The browser's number of the element. */
  element: number;
  role: string;
  name: string;
  /** The text on the element, where its name doesn't contain it. The name may be for machines only. */
  reads: string;
  /** The text beside this element and beside no other of its name. Empty if the name is unique. */
  beside: string;
  /** The browser's number of the row at which a column is meant. */
  row?: number;
  /** True for a field whose editor draws the text elsewhere. */
  isEditor: boolean;
  /** True for a field whose text the agent must not learn. */
  isSecret: boolean;
  /** The text that gives way when the agent writes into the field. Empty for a secret. */
  holds: string;
}

/** The elements of an observation, by the names that the agent has for them. */
export type ElementRefs = ReadonlyMap<string, ElementRef>;
