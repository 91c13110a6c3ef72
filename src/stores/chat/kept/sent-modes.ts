import { dictionary, oneOf } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import type { SendOptions } from "../send/options.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

/** How the agent is to take a message: plan first, or work on it until it is reached. */
export type ChosenMode = "plan" | "goal";

/**
 * By the ids of the last messages that had one. A device's history has no word of it, and who asks once more for a plan
 * doesn't want it carried out at once.
 */
const KEY = STORAGE_KEYS.sentModes;
const MOST_REMEMBERED = 500;
const stored = dictionary(oneOf("plan", "goal"));
const readModes = () => stored(storage.getObject(KEY)) ?? {};

/** The mode that a message was written in. */
export const modeOf = ({ goal, responseMode, clientMsgId }: Message): ChosenMode | undefined =>
  goal ? "goal" : responseMode === "plan" ? "plan" : clientMsgId ? readModes()[clientMsgId] : undefined;

export const modeOptions = (mode: ChosenMode | undefined, text: string): Pick<SendOptions, "responseMode" | "goal"> =>
  mode === "plan" ? { responseMode: "plan" } : mode === "goal" ? { goal: { text } } : {};

export function rememberMode(message: Message): void {
  const mode = modeOf(message);
  if (!mode || !message.clientMsgId) return;
  const all = Object.entries({ ...readModes(), [message.clientMsgId]: mode });
  storage.keep(KEY, Object.fromEntries(all.slice(-MOST_REMEMBERED)));
}
