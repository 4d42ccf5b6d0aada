// Headers for the two messages of every request. The platform's own class checks, encodes and sorts at each step. Here
// node:http checks names and values once, when it reads or writes them.

/** Header values by name, with a list for repeated headers. */
export type HeaderRecord = Record<string, string | string[] | undefined>;

const COOKIE = "set-cookie";

export class PlainHeaders implements Headers {
  readonly #values = new Map<string, string>();
  /** Cookies, the one header whose lines can't be joined. */
  #cookies: string[] = [];

  /** Makes headers from a record. `dropped` holds names in lower case to leave out. */
  static fromRecord(record: HeaderRecord, dropped?: ReadonlySet<string>): PlainHeaders {
    const headers = new PlainHeaders();
    for (const name in record) {
      if (dropped?.has(name)) continue;
      const value = record[name];
      if (typeof value === "string") headers.append(name, value);
      else if (value) for (const one of value) headers.append(name, one);
    }
    return headers;
  }

  constructor(init: NonNullable<ResponseInit["headers"]> = []) {
    const entries = Symbol.iterator in init ? init : Object.entries(init);
    for (const [name = "", value = ""] of entries) this.append(name, String(value));
  }

  append(name: string, value: string): void {
    const key = name.toLowerCase();
    if (key === COOKIE) this.#cookies.push(value);
    else {
      const earlier = this.#values.get(key);
      this.#values.set(key, earlier === undefined ? value : `${earlier}, ${value}`);
    }
  }

  set(name: string, value: string): void {
    const key = name.toLowerCase();
    if (key === COOKIE) this.#cookies = [value];
    else this.#values.set(key, value);
  }

  delete(name: string): void {
    const key = name.toLowerCase();
    if (key === COOKIE) this.#cookies = [];
    else this.#values.delete(key);
  }

  get(name: string): string | null {
    const key = name.toLowerCase();
    if (key === COOKIE) return this.#cookies.length > 0 ? this.#cookies.join(", ") : null;
    return this.#values.get(key) ?? null;
  }

  has(name: string): boolean {
    return this.get(name) !== null;
  }

  getSetCookie(): string[] {
    return [...this.#cookies];
  }

  forEach(visit: (value: string, name: string, headers: Headers) => void): void {
    this.#values.forEach((value, name) => {
      visit(value, name, this);
    });
    for (const cookie of this.#cookies) visit(cookie, COOKIE, this);
  }

  *entries(): Generator<[string, string], undefined> {
    yield* this.#values;
    for (const cookie of this.#cookies) yield [COOKIE, cookie];
  }

  *keys(): Generator<string, undefined> {
    for (const [name] of this.entries()) yield name;
  }

  *values(): Generator<string, undefined> {
    for (const [, value] of this.entries()) yield value;
  }

  [Symbol.iterator](): Generator<[string, string], undefined> {
    return this.entries();
  }
}
