import { t } from "#src/i18n/imChannel.ts";
import type { ChannelConversationEvent } from "./channel.ts";

export type ChannelDisplayMessage = {
  id: string;
  direction: "in" | "out";
  label: string;
  payload: string;
  failed: boolean;
  /** Of the parts of an answer, the one with the highest counts. */
  rank: number;
};

const NEVER_SHOWN: ReadonlySet<string> = new Set(["drop", "placeholder", "patch.error"]);
const RANKS: Readonly<Record<string, number>> = { final: 3, error: 2 };

/** What messengers put around a text that was said to the bot. */
const cleanIncomingPayload = (text: string): string => text.replace(/^(?:@_user_\d+|<at [^>]*>[^<]*<\/at>)\s*/, "");

/** The conversation from its beginning, made of events that come with the newest first. Each answer is one message. */
export function buildDisplayMessages(
  events: readonly ChannelConversationEvent[],
  serviceName: string,
): ChannelDisplayMessage[] {
  const messages = new Map<string, ChannelDisplayMessage>();
  for (const { id, kind, direction, payload, turn_id: turn } of events.toReversed()) {
    if (NEVER_SHOWN.has(kind)) continue;
    const own = `event:${id}`;
    const plain = { id: own, payload, failed: false, rank: 0 };
    if (direction === "in") {
      messages.set(own, { ...plain, direction, label: serviceName, payload: cleanIncomingPayload(payload) });
    } else if (kind === "manual" || kind === "pairing") {
      const label = t(`imChannel:conversation.${kind === "manual" ? "labelApp" : "labelPairing"}`);
      messages.set(own, { ...plain, direction: "out", label });
    } else {
      const rank = RANKS[kind] ?? 1;
      const key = `agent:${turn || own}`;
      const known = messages.get(key);
      if (known && rank < known.rank) continue;
      const label = t("imChannel:conversation.labelAgent");
      messages.set(key, { id: key, direction: "out", label, payload, failed: kind === "error", rank });
    }
  }
  return [...messages.values()].filter(({ payload }) => payload.trim());
}
