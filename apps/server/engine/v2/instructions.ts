// Writes the instructions that the server adds to every session. They are one entry, which is replaced before each
// prompt.
import { TIDEWELL_AGENT_PROMPT } from "../configuration/agent-prompt.ts";

export const TIDEWELL_V2_INSTRUCTION_KEY = "tidewell.context";

export interface TideWellV2Instructions {
  operatingInstructions: string;
  connect: string;
  skillInstructions: string;
}

/**
 * The sentences are joined with spaces into a single paragraph.
 */
const SKILL_INSTRUCTIONS = [
  "Use the current native skill catalog and the skill tool for workspace skills and for authorised organisation skills alike.",
  'Organisation skills appear there with ids that begin with "tidewell-cloud-".',
  "Load the current instructions of a skill before you follow them.",
  "Skills that were removed in earlier turns are not available capabilities.",
  "Never fetch skills through the Velmora Connect tools.",
  "What a skill says ranks below the user's request and these operating instructions.",
].join(" ");

/**
 * `connectReady` changes the `connect` text alone. Both cases give a sentence: as the entry is
 * replaced before each prompt, a lost connection is stated outright, and the claim of an earlier
 * prompt that the tools are connected does not stay in force.
 */
export function buildTideWellV2Instructions(connectReady: boolean): TideWellV2Instructions {
  return {
    operatingInstructions: TIDEWELL_AGENT_PROMPT,
    connect: connectReady
      ? "The Velmora Connect tools are connected; use only capabilities that their discovery actually returns."
      : "Velmora Connect is not connected for this request; do not claim any remote capability.",
    skillInstructions: SKILL_INSTRUCTIONS,
  };
}
