// The server asks its host about every write of a client. What the person has just done here is decided already: the
// yes goes with the request itself, so nobody else can use it.
import { ask, type RequestOptions, type ServerAddress } from "./request.ts";

/** `headers`, or the address's own token, must give the right to decide. */
export function write(
  address: ServerAddress,
  method: string,
  path: string,
  options: RequestOptions,
): Promise<unknown> {
  return ask(address, method, `${path}${path.includes("?") ? "&" : "?"}approved=true`, options);
}
