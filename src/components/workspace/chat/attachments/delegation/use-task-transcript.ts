import { useEffect, useEffectEvent, useState } from "react";
import { LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { isDelegationTaskTerminal } from "#src/utils/chat/converters/delegation.ts";
import { followWhileSeen } from "#src/services/page/follow-while-seen.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { readOn, summarizeTranscript, type Transcript } from "#src/utils/chat-text/transcript.ts";
import { pickDelegationEntry } from "./entries.ts";

const POLL_MS = 1000;
const AGAIN_MS = 3000;

export type TaskPlace = {
  agentId: string;
  /** The conversation whose agent has given the task. */
  sessionId: string;
  turnId?: string | undefined;
  taskIndex: number;
  /** Looked up when it isn't known. */
  delegationId?: string | undefined;
  /** What is known of the task's end. */
  taskStatus?: string | undefined;
};

type Reading = {
  transcript: Transcript;
  /** "missing": the device has no log of the task. "away": it can't be reached right now. */
  state: "loading" | "reading" | "read" | "missing" | "away";
};
const NOTHING: Reading = { transcript: summarizeTranscript(""), state: "loading" };

/** Follows what one sub-agent writes until it has ended, also over another way to the device. */
export function useTaskTranscript({ taskStatus, ...place }: TaskPlace): Reading {
  const client = useLocalServerClient();
  const [reading, setReading] = useState(NOTHING);
  const statusNow = useEffectEvent(() => taskStatus);
  const [reader] = useState(() => new LogReader(place));

  useEffect(() => {
    if (!client) return undefined;
    return followWhileSeen(async (isOver) => {
      const { reading, wait } = await reader.read(client, () => statusNow());
      if (!isOver()) setReading(reading);
      return wait;
    });
  }, [client, reader]);
  return client || reading.state === "read" ? reading : { ...reading, state: "away" };
}

type Step = { reading: Reading; wait?: number };

class LogReader {
  readonly #place: TaskPlace;
  #transcript = NOTHING.transcript;
  #offset = 0;
  /** The device has said that nobody writes any more. */
  #hasEnded = false;

  constructor(place: TaskPlace) {
    this.#place = { ...place };
  }

  /** Reads the next part, and says when to come back. `statusOf` tells what the conversation knows of the task. */
  async read(client: LocalServerClient, statusOf: () => string | undefined): Promise<Step> {
    const status = statusOf();
    const isOver = isDelegationTaskTerminal(status);
    // Who has only just begun hasn't written anything yet.
    const missing = status === undefined || isOver ? this.#is("missing") : { ...this.#is("reading"), wait: POLL_MS };
    try {
      const wasOver = isOver || this.#hasEnded;
      const id = (this.#place.delegationId ??= await this.#findBatch(client));
      if (!id) return missing;
      const { agentId, taskIndex } = this.#place;
      const from = this.#offset;
      const page = await client.getDelegationTaskLog(agentId, id, taskIndex, from);
      // Over the way before, the same part may have come meanwhile.
      const isNews = from === this.#offset && page.next_offset > this.#offset && page.content !== "";
      if (isNews) {
        this.#transcript = readOn(this.#transcript, page.content);
        this.#offset = page.next_offset;
      }
      if (isNews && !page.eof) return { ...this.#is("reading"), wait: 0 };
      return this.#transcript.status !== undefined || wasOver
        ? this.#is("read")
        : { ...this.#is("reading"), wait: POLL_MS };
    } catch (error) {
      if (error instanceof LocalServerError && error.httpStatus === 404) return missing;
      console.warn("[delegation] the log of a task can't be read:", error);
      return { ...this.#is("away"), wait: AGAIN_MS };
    }
  }

  async #findBatch(client: LocalServerClient): Promise<string | undefined> {
    const { agentId, sessionId, turnId, taskIndex } = this.#place;
    const entries = await client.listAgentDelegations(agentId, sessionId);
    const entry = pickDelegationEntry(entries, sessionId, turnId, taskIndex);
    this.#hasEnded = isDelegationTaskTerminal(entry?.tasks.find(({ index }) => index === taskIndex)?.status);
    return entry?.delegation_id;
  }

  #is(state: Reading["state"]): { reading: Reading } {
    return { reading: { transcript: this.#transcript, state } };
  }
}
