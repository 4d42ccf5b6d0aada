// Sends writes that the person has just decided on. The server asks its host about every write of a client, so the yes
// goes with the request itself, and nobody else can use it.
import { ask, type RequestOptions, type ServerAddress } from "./request.ts";

/** The `headers`, or the address's own token, must give the right to decide. */
export function write(
  address: ServerAddress,
  method: string,
  path: string,
  options: RequestOptions,
): Promise<unknown> {
  return ask(address, method, `${path}${path.includes("?") ? "&" : "?"}approved=true`, options);
}
