import { boundedId, type ChatEvent, isSequence } from "#shared/chat-protocol.ts";
import type { ChatClient } from "./chat-client.ts";

type Asker = Pick<ChatClient, "sendResumeWithGeneration">;

/** The last question for a running turn that is still open or was answered with a turn. */
type Question = { turnId: string | undefined; generation: number | undefined };

const LEAST_WAIT_MS = 50;
const MOST_WAIT_MS = 1000;

/** Brings each question for a running turn to an answer: a device that isn't ready yet is asked again. */
export class ResumeAnswers {
  readonly #client: Asker;
  #question: Question | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(client: Asker) {
    this.#client = client;
  }

  /** Asks for a turn that the device has started by itself. False when the socket can't ask. */
  follow(turnId: string): boolean {
    if (this.#question?.turnId === turnId) return true;
    const generation = this.#client.sendResumeWithGeneration(turnId);
    if (generation === null) return false;
    this.#begin({ turnId, generation });
    return true;
  }

  /** Whether the answer says how things stand. One to an earlier question may be older than the turn. */
  takes({ data }: ChatEvent): boolean {
    const question = this.#question;
    const generation = isSequence(data["client_resume_generation"]) ? data["client_resume_generation"] : undefined;
    if ((generation ?? Infinity) < (question?.generation ?? 0)) return false;
    if (data["ready"] === false) {
      this.#begin({ turnId: question?.turnId, generation: generation ?? question?.generation });
      this.#askAgain(data["retry_after_ms"]);
      return false;
    }
    const turnId = boundedId(data["turn_id"]);
    const isMeant = data["in_flight"] === true && turnId && (question?.turnId ?? turnId) === turnId;
    if (question && isMeant) this.#begin({ turnId, generation });
    else this.reset();
    return true;
  }

  /** The turn is over. */
  settle(turnId: string): void {
    if (this.#question?.turnId === turnId) this.reset();
  }

  reset(): void {
    clearTimeout(this.#retry);
    this.#question = undefined;
  }

  #begin(question: Question): void {
    clearTimeout(this.#retry);
    this.#question = question;
  }

  /** The question keeps its number, by which whoever asked it knows the answer. */
  #askAgain(asked: unknown): void {
    const wait = typeof asked === "number" && Number.isFinite(asked) ? asked : 100;
    this.#retry = setTimeout(
      () => this.#client.sendResumeWithGeneration(this.#question?.turnId, this.#question?.generation),
      Math.min(Math.max(wait, LEAST_WAIT_MS), MOST_WAIT_MS),
    );
  }
}
