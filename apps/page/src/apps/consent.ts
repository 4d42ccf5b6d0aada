// Asks the person on behalf of one open App, and remembers what they have allowed for as long as it stays open.

export interface Question {
  wish: string;
  /** The facts on which the person decides. */
  details: string;
  /** Set if a yes holds for all further uses. */
  isLasting?: true;
}

export class Consent {
  readonly #show: (question: Question) => Promise<boolean>;
  /** Answers about tools that the App uses by itself, including those still to come. */
  readonly #answers = new Map<string, Promise<boolean>>();
  readonly #allowed = new Set<string>();
  #hasRefused = false;
  #open = 0;
  #last: Promise<unknown> = Promise.resolve();

  constructor(show: (question: Question) => Promise<boolean>) {
    this.#show = show;
  }

  /** Asks for this one time. */
  async mayDo(wish: string, details: string): Promise<boolean> {
    // Refuse a second question, as an App could pile them up without end.
    if (this.#open > 0) throw new Error("The user is being asked something else.");
    return this.#inTurn(() => this.#show({ wish, details }));
  }

  isAllowed(tool: string): boolean {
    return this.#allowed.has(tool);
  }

  /**
   * Asks about a tool that the App uses without a click, as Apps do to load their data. Each tool is asked about once.
   * After the first no, there are no more questions.
   */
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

  /** Shows one question after another: a second one must not take the click that was meant for the first. */
  #inTurn(ask: () => Promise<boolean>): Promise<boolean> {
    this.#open += 1;
    const answer = this.#last.then(ask).finally(() => {
      this.#open -= 1;
    });
    this.#last = answer;
    return answer;
  }
}
