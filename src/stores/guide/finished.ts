import { snKey } from "#shared/device-serial.ts";
import { filledText, list } from "#shared/readers.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useRelayStore } from "../relay/index.ts";

const KEY = STORAGE_KEYS.conversationGuideSessions;
const MOST = 50;
const marks = list(filledText(600), MOST);

/** A device that comes to an account once more has another binding, and may have forgotten its owner. */
const markOf = (deviceSn: string): string =>
  `${snKey(deviceSn)} ${bindingOf(useRelayStore.getState().devices, deviceSn)?.id ?? ""}`;
const finished = (): string[] => marks(readOwnedRecord(KEY)) ?? [];

/** Whether this computer knows that the device has had its first talk with this account. */
export const isFirstTalkFinished = (deviceSn: string): boolean => finished().includes(markOf(deviceSn));

/** Whether any device has had it. */
export const hasTalkedFirst = (): boolean => finished().length > 0;

export function noteFirstTalk(deviceSn: string, isFinished: boolean): void {
  const mark = markOf(deviceSn);
  const others = finished().filter((one) => one !== mark);
  if (isFinished !== isFirstTalkFinished(deviceSn))
    writeOwnedRecord(KEY, isFinished ? [...others.slice(1 - MOST), mark] : others);
}
