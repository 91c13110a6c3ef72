import { snMatches } from "#shared/device-serial.ts";
import { filledText, finite, plainRecord, record, text } from "#shared/readers.ts";
import type { OnboardingTurn } from "#src/services/local-server/index.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { deleteOwnedRecord, readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.unfinishedGuide;
const KEPT_MS = 24 * 3_600_000;
const kept = record({ sn: filledText(200), at: finite, step: text(40), extracted: plainRecord, context: plainRecord });

/** What was said in a talk, for a device that has forgotten it. */
export type KnownTalk = Pick<OnboardingTurn, "step" | "extracted" | "context">;

/** The talk that was broken off with this device, for a day. */
export function unfinishedTalk(deviceSn: string): KnownTalk | undefined {
  const found = kept(readOwnedRecord(KEY));
  return found && snMatches(found.sn, deviceSn) && isRecent(found.at, KEPT_MS)
    ? (found as unknown as KnownTalk)
    : undefined;
}

/** Keeps how far a talk has come. One that has come to its end needs no keeping. */
export function keepUnfinished(deviceSn: string, turn: OnboardingTurn): void {
  const { step, extracted, context } = turn;
  if (turn["completed"] === true || step === "done") forgetUnfinished(deviceSn);
  else writeOwnedRecord(KEY, { sn: deviceSn, at: Date.now(), step, extracted, context });
}

export function forgetUnfinished(deviceSn: string): void {
  if (snMatches(kept(readOwnedRecord(KEY))?.sn, deviceSn)) deleteOwnedRecord(KEY);
}
