// The body of a Request or Response, which makes a genuine web object only when somebody reads it. Making one costs
// several times as much as the rest of a small request.

export abstract class LazyBody<Genuine extends Request | Response> {
  /** Returns the genuine object. Must be the same one for every call, as it knows whether the body was read. */
  protected abstract genuine(): Genuine;

  get body(): Genuine["body"] {
    return this.genuine().body;
  }

  get bodyUsed(): boolean {
    return this.genuine().bodyUsed;
  }

  arrayBuffer(): Promise<ArrayBuffer> {
    return this.genuine().arrayBuffer();
  }

  blob(): ReturnType<Genuine["blob"]> {
    return this.genuine().blob() as ReturnType<Genuine["blob"]>;
  }

  formData(): Promise<FormData> {
    return this.genuine().formData();
  }

  json(): Promise<unknown> {
    return this.genuine().json();
  }

  text(): Promise<string> {
    return this.genuine().text();
  }
}
