import { boundedId, type ChatEvent, isSequence } from "#shared/chat-protocol.ts";
import type { ChatClient } from "./chat-client.ts";

type Followed = { turnId: string | undefined; generation: number | undefined; streams: boolean };

const LEAST_WAIT_MS = 50;
const MOST_WAIT_MS = 1000;

/** Brings the question for a running turn to an answer: a device that isn't ready yet is asked again. */
export class FocusedResume {
  readonly #client: ChatClient;
  #followed: Followed | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(client: ChatClient) {
    this.#client = client;
  }

  /** Asks for a turn that the device has started by itself. False when the socket can't ask. */
  follow(turnId: string): boolean {
    if (this.#followed?.turnId === turnId) return true;
    const generation = this.#client.sendResumeWithGeneration(turnId);
    if (generation === null) return false;
    this.#begin({ turnId, generation, streams: false });
    return true;
  }

  /** Whether the answer says how things stand. */
  takes({ data }: ChatEvent): boolean {
    const generation = isSequence(data["client_resume_generation"]) ? data["client_resume_generation"] : undefined;
    const followed = this.#followed;
    if (followed?.generation !== undefined && generation !== undefined && followed.generation !== generation)
      return false;
    if (data["ready"] === false) {
      this.#begin(followed ?? { turnId: undefined, generation, streams: false });
      this.#askAgain(data["retry_after_ms"]);
      return false;
    }
    const turnId = boundedId(data["turn_id"]);
    const isMeant = data["in_flight"] === true && turnId && (followed?.turnId ?? turnId) === turnId;
    if (followed && isMeant) this.#begin({ ...followed, turnId, streams: true });
    else this.reset();
    return true;
  }

  /** The turn is over. */
  settle(turnId: string): void {
    if (this.#followed?.turnId === turnId) this.reset();
  }

  reset(): void {
    clearTimeout(this.#retry);
    this.#followed = undefined;
  }

  #begin(followed: Followed): void {
    clearTimeout(this.#retry);
    this.#followed = followed;
  }

  #askAgain(asked: unknown): void {
    const wait = typeof asked === "number" && Number.isFinite(asked) ? asked : 100;
    this.#retry = setTimeout(
      () => {
        const followed = this.#followed;
        const generation = followed && this.#client.sendResumeWithGeneration(followed.turnId);
        if (followed && typeof generation === "number") followed.generation = generation;
      },
      Math.min(Math.max(wait, LEAST_WAIT_MS), MOST_WAIT_MS),
    );
  }
}
