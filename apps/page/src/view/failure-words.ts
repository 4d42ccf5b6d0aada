// What a person reads when a message has failed, with what to do where that is known.
import type { Failure } from "../server/shapes.ts";

/**
 * Stands in the middle of sentences below, so it begins in lower case and has no full stop.
 */
const CHOOSE = "choose another model below the message field";

/**
 * The first entry that matches wins, so order matters: a text with both "model not found" and
 * "401" is explained as a missing model, not as a refused key.
 */
const KNOWN: readonly (readonly [signs: RegExp, words: string])[] = [
  [/ModelNotFound|model not found/i, `This model is gone. Please ${CHOOSE}, and send the message again.`],
  [
    /ProviderAuthError|\b401\b|unauthori[sz]ed|(invalid|incorrect).{0,12}api.?key/i,
    `The provider of this model refuses its key. Renew it under "Models" in the settings, ask your organisation's administrator if it is theirs, or ${CHOOSE}.`,
  ],
  [/ENOSPC|no space left/i, "The disk is full. Make room, then send the message again."],
  [
    /CERT_|self.signed certificate|unable to (?:verify|get local issuer)/i,
    "This computer doesn't trust the certificate of the model's provider. Ask whoever runs your network, or your organisation's administrator.",
  ],
  [
    /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|fetch failed|unable to connect/i,
    `The model's provider can't be reached. Look whether this computer is online and send the message again, or ${CHOOSE}.`,
  ],
  [
    /usage.?limit/i,
    `Your limit for this model is used up. Ask your organisation's administrator, or ${CHOOSE}.`,
  ],
];

/**
 * Name and message are tested as one string, so a sign may stand in either: "connect ECONNREFUSED"
 * as message gives the words about an unreachable provider. Without a match, an empty message
 * falls back to the name.
 */
export function explainFailure({ name, message }: Failure): string {
  const known = KNOWN.find(([signs]) => signs.test(`${name} ${message}`));
  return known?.[1] ?? (message || name || "The agent could not answer.");
}
