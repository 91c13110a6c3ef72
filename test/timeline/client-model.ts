import type { ChatEvent } from "#shared/chat-protocol.ts";
import { reduceDelta, tailBatch } from "#src/utils/chat/converters/history.ts";
import { liveBatch, liveDelta } from "#src/utils/chat/converters/live-frames-batch.ts";
import type { ActivityDelta } from "#src/utils/chat/timeline/batches.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { findTurnHost } from "#src/utils/chat/timeline/turn-host.ts";
import type { Answer, Turn } from "./device-model.ts";

/** A page as the chat store drives it: increments wait in a buffer, everything else goes through at once. */
export class ClientModel {
  messages: Message[] = [];
  /** The highest write number that a history answer has brought. */
  watermark = -1;
  readonly ended = new Set<string>();
  #held = new Map<string, ActivityDelta[]>();

  send(turn: Turn): void {
    const id = `m-${turn.at}`;
    const question: Message = {
      id,
      role: "user",
      content: turn.question,
      createdAt: "",
      turnId: turn.id,
      userStatus: "sent",
    };
    this.messages = [...this.messages, question, this.#hostFor(turn.id)];
  }

  #hostFor(turnId: string): Message {
    const known = findTurnHost(this.messages, turnId, this.ended.has(turnId));
    return known ?? { id: `a-${turnId}`, role: "agent", content: "", createdAt: "", turnId, agentStatus: "thinking" };
  }

  take(frame: ChatEvent, replayed: boolean): void {
    const turnId = frame.turn_id ?? "";
    const delta = liveDelta(frame);
    if (delta) {
      this.#held.set(turnId, [...(this.#held.get(turnId) ?? []), delta]);
      return;
    }
    this.flush();
    const batch = liveBatch(frame, this.#hostFor(turnId), { now: 0, replayed });
    if (batch) this.messages = reduce(this.messages, batch);
    if (frame.type === "turn.end") this.ended.add(turnId);
  }

  flush(): void {
    this.messages = this.afterFlush();
    this.#held.clear();
  }

  /** What the page will show as soon as the held-back text is there. */
  afterFlush(): Message[] {
    let { messages } = this;
    for (const [turnId, deltas] of this.#held) {
      const host = this.#hostFor(turnId);
      messages = reduce(messages, { source: "live", host: { id: host.id, create: host }, deltas });
    }
    return messages;
  }

  load({ kind, value }: Pick<Answer, "kind" | "value">): void {
    this.flush();
    this.messages =
      kind === "delta"
        ? reduceDelta(this.messages, value)
        : reduce(this.messages, tailBatch(value, undefined, { recentlyEndedTurnIds: this.ended }));
    const rows = [value["messages"], value["activities"]].flatMap((list) => (list as Record<string, unknown>[]) ?? []);
    this.watermark = Math.max(this.watermark, ...rows.map((row) => Number(row["updated_seq"])));
  }
}
