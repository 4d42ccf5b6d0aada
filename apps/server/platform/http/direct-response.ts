// A response whose body the listener writes as it is, without making a web stream of it first.
import { Readable } from "node:stream";
import { LazyBody } from "./lazy-body.ts";
import { PlainHeaders } from "./plain-headers.ts";

export type DirectPayload = string | Buffer | Readable;

/** Works as an ordinary response for everyone but the listener. */
export class DirectResponse extends LazyBody<Response> implements Response {
  readonly status: number;
  readonly statusText = "";
  readonly headers: Headers;
  readonly type = "default";
  readonly url = "";
  readonly redirected = false;
  readonly #payload: DirectPayload;
  #genuine: Response | undefined;

  constructor(payload: DirectPayload, init: Pick<ResponseInit, "status" | "headers"> = {}) {
    super();
    this.#payload = payload;
    this.status = init.status ?? 200;
    this.headers = init.headers instanceof PlainHeaders ? init.headers : new PlainHeaders(init.headers);
  }

  get ok(): boolean {
    return this.status >= 200 && this.status < 300;
  }

  /** The body as it was given, or undefined once it was asked for in another form. */
  get payload(): DirectPayload | undefined {
    return this.#genuine ? undefined : this.#payload;
  }

  clone(): Response {
    return this.genuine().clone();
  }

  protected genuine(): Response {
    const payload = this.#payload;
    this.#genuine ??= new Response(payload instanceof Readable ? Readable.toWeb(payload) : payload, {
      status: this.status,
      headers: this.headers,
    });
    return this.#genuine;
  }
}
