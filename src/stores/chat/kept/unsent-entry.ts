import { canonicalSn } from "#shared/device-serial.ts";
import { constant, count, filledText, list, openRecord, optional, record, text, time } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { joinTexts } from "../drafts/merge.ts";
import { getDraft } from "../drafts/index.ts";
import { currentChatPrincipalNamespace } from "../principal.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { WINDOW } from "./open-windows.ts";

/** The entry in which all windows keep what they have sent and the device may not have. */
type Place = { owner: string; deviceSn: string };
/** `waitsAt` is its place in the queue, if it stands there, and `behind` the turn that it waits for. */
export type Kept = Place & {
  at: number;
  window: string;
  convId: string;
  message: Message;
  waitsAt?: number;
  behind?: string;
};

export const KEY = STORAGE_KEYS.unsentMessages;
const stored = list(
  record({
    at: time,
    window: text(),
    owner: text(),
    deviceSn: text(),
    convId: text(),
    waitsAt: optional(count),
    behind: optional(text()),
    message: openRecord({ id: filledText(), role: constant("user"), content: text(Infinity), createdAt: text() }),
  }),
);
export const readKept = (): Kept[] => stored(storage.getObject(KEY)) ?? [];

/** Whose chats on which device. Undefined while that isn't known. */
export function placeNow(): Place | undefined {
  const deviceSn = canonicalSn(useConnectionStore.getState().targetSn);
  const owner = currentChatPrincipalNamespace();
  return owner && deviceSn ? { owner, deviceSn } : undefined;
}
export const isAt = (kept: Kept, place: Place | undefined) =>
  kept.owner === place?.owner && kept.deviceSn === place.deviceSn;

/** What the user has written in a conversation and the device doesn't have, in whichever window. */
export function unsentWords(convId: string): string {
  const place = placeNow();
  const here = useChatStore.getState().messagesByConv[convId]?.filter(isUnsent) ?? [];
  const elsewhere = readKept().filter((kept) => kept.convId === convId && kept.window !== WINDOW && isAt(kept, place));
  const messages = [...here, ...elsewhere.map(({ message }) => message)];
  return joinTexts([...messages.map(({ content }) => content.trim()), getDraft(convId)]).trim();
}
