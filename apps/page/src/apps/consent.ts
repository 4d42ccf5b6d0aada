// What the person is asked on behalf of one open App, and what they have allowed it for as long as it stays open.

export interface Question {
  wish: string;
  /** What they decide on. */
  details: string;
  /** A yes holds for all further uses. */
  isLasting?: true;
}

export class Consent {
  readonly #show: (question: Question) => Promise<boolean>;
  /** The answers about tools that the App uses by itself, also those still to come. */
  readonly #answers = new Map<string, Promise<boolean>>();
  readonly #allowed = new Set<string>();
  #hasRefused = false;
  #open = 0;
  #last: Promise<unknown> = Promise.resolve();

  constructor(show: (question: Question) => Promise<boolean>) {
    this.#show = show;
  }

  /** For this one time. */
  async mayDo(wish: string, details: string): Promise<boolean> {
    // An App could pile up questions without end.
    if (this.#open > 0) throw new Error("The user is being asked something else.");
    return this.#inTurn(() => this.#show({ wish, details }));
  }

  isAllowed(tool: string): boolean {
    return this.#allowed.has(tool);
  }

  /** Without a click, as Apps load their data. Asked once for each tool, and after one no not at all. */
  mayKeepUsing(tool: string, details: string): Promise<boolean> {
    const ask = async () => {
      if (this.#hasRefused) return false;
      if (await this.#show({ wish: `use ${tool}`, details, isLasting: true })) this.#allowed.add(tool);
      else this.#hasRefused = true;
      return this.isAllowed(tool);
    };
    const answer = this.#answers.get(tool) ?? this.#inTurn(ask);
    this.#answers.set(tool, answer);
    return answer;
  }

  /** A second question must not take the click that was meant for the first. */
  #inTurn(ask: () => Promise<boolean>): Promise<boolean> {
    this.#open += 1;
    const answer = this.#last.then(ask).finally(() => {
      this.#open -= 1;
    });
    this.#last = answer;
    return answer;
  }
}
