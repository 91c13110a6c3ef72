import { snMatches } from "#shared/device-serial.ts";
import { filledText, list, record, text } from "#shared/readers.ts";
import { readOwnedRecord, tokenStorage, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MAX_PREFERENCES = 200;

/** Each account has its own, so that one keeps its choices while another is signed in. */
const preferenceKey = (ownerSub: string) => `${STORAGE_KEYS.lastSelectedModels}:${ownerSub}`;

const preferences = list(record({ deviceSn: text(64), agentId: text(512), modelId: filledText(512) }), 10_000);

/** Oldest first. */
export const readPreferences = (ownerSub: string) =>
  (preferences(readOwnedRecord(preferenceKey(ownerSub))) ?? []).slice(-MAX_PREFERENCES);

/** The model that was chosen last for the agent, on this computer and by this account. */
export function readLastSelectedModel(deviceSn: string, agentId: string): string | undefined {
  const ownerSub = tokenStorage.getUserSub();
  const choices = ownerSub === undefined ? [] : readPreferences(ownerSub);
  return choices.find((choice) => choice.agentId === agentId && snMatches(choice.deviceSn, deviceSn))?.modelId;
}

export const writeLastSelectedModel = (deviceSn: string, agentId: string, modelId: string): void =>
  replace(deviceSn, agentId, modelId ? [{ deviceSn, agentId, modelId }] : []);

export const clearLastSelectedModel = (deviceSn: string, agentId: string): void => replace(deviceSn, agentId, []);

/** Only a convenience: where nothing can be stored, nothing is. */
function replace(deviceSn: string, agentId: string, choice: ReturnType<typeof readPreferences>): void {
  const ownerSub = tokenStorage.getUserSub();
  if (!ownerSub || !deviceSn || !agentId) return;
  const others = readPreferences(ownerSub).filter(
    (other) => other.agentId !== agentId || !snMatches(other.deviceSn, deviceSn),
  );
  writeOwnedRecord(preferenceKey(ownerSub), [...others, ...choice].slice(-MAX_PREFERENCES));
}
