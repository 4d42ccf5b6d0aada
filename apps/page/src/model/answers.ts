// Sends the person's answers to requests of the agent, and of programs that ask for a change.
import type { Client, EngineClient, PermissionReply } from "../server/client.ts";
import { Refusal } from "../server/request.ts";
import type { Question } from "../server/shapes.ts";

interface Needs {
  /** Runs `act` and shows a failure to the person. Returns whether all went well. */
  attempt(act: () => Promise<void>): Promise<boolean>;
  engine(): EngineClient | undefined;
  client(): Client | undefined;
  /** Reads the requests again, as an answer has changed them. */
  readRequests(): Promise<void>;
  readApprovals(): Promise<void>;
}

export class Answers {
  readonly #needs: Needs;
  readonly #given = new Set<string>();

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  reply(permissionId: string, reply: PermissionReply): Promise<boolean> {
    return this.#answer(permissionId, async (engine) => engine.reply(permissionId, reply));
  }

  answerQuestion(question: Question, answers: string[][]): Promise<boolean> {
    return this.#answer(question.id, async (engine) => engine.answer(question, answers));
  }

  /** Skips a question by empty answers, so that the agent goes on. Dismissing the question would end its turn. */
  skipQuestion(question: Question): Promise<boolean> {
    return this.answerQuestion(
      question,
      question.asks.map(() => []),
    );
  }

  async decide(approvalId: string, reply: "allow" | "deny"): Promise<void> {
    await this.#once(approvalId, async () => this.#needs.client()?.decide(approvalId, reply));
    await this.#needs.readApprovals();
  }

  async #answer(requestId: string, act: (engine: EngineClient) => Promise<void>): Promise<boolean> {
    const isGiven = await this.#once(requestId, async () => {
      const engine = this.#needs.engine();
      if (!engine) throw new Error("The engine isn't ready yet.");
      await act(engine);
    });
    await this.#needs.readRequests().catch(() => {});
    return isGiven;
  }

  /**
   * Gives each answer only once. The card stays for a moment, and a further click on it would find nothing to decide.
   */
  async #once(id: string, act: () => Promise<void>): Promise<boolean> {
    if (this.#given.has(id)) return false;
    this.#given.add(id);
    const isGiven = await this.#needs.attempt(() =>
      act().catch((error) => {
        // "Not found" means that somebody else has answered already.
        if (!(error instanceof Refusal) || error.status !== 404) throw error;
      }),
    );
    if (!isGiven) this.#given.delete(id);
    return isGiven;
  }
}
