// The person's answers to the agent's requests, and to programs that ask for a change.
import type { Client, EngineClient, PermissionReply } from "../server/client.ts";
import { Refusal } from "../server/request.ts";
import type { Question } from "../server/shapes.ts";

interface Needs {
  /** Tells the person what fails, and answers whether it went well. */
  attempt(act: () => Promise<void>): Promise<boolean>;
  engine(): EngineClient | undefined;
  client(): Client | undefined;
  /** After an answer there is something else to show. */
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

  /** The agent goes on without an answer. To dismiss the question would end its turn. */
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

  /** The card stays for a moment, and a further click on it would find nothing to decide. */
  async #once(id: string, act: () => Promise<void>): Promise<boolean> {
    if (this.#given.has(id)) return false;
    this.#given.add(id);
    const isGiven = await this.#needs.attempt(() =>
      act().catch((error) => {
        // Somebody else has answered it already.
        if (!(error instanceof Refusal) || error.status !== 404) throw error;
      }),
    );
    if (!isGiven) this.#given.delete(id);
    return isGiven;
  }
}
