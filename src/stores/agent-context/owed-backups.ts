import type { AgentId } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import { dictionary, filledText } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

/**
 * Backups that the user has turned on while their device was away. Nothing else would remember them: a first backup never
 * begins by itself.
 */
const owed = dictionary(filledText(64));
const KEY = STORAGE_KEYS.owedAgentBackups;
const devices = () => owed(readOwnedRecord(KEY)) ?? {};

export const isOwed = (agent: AgentId, deviceSn: string | undefined): boolean => snMatches(devices()[agent], deviceSn);

export function oweBackup(agent: AgentId, deviceSn: string | null): void {
  if (deviceSn) writeOwnedRecord(KEY, { ...devices(), [agent]: deviceSn });
}

export function forgetOwed(agent: AgentId): void {
  const { [agent]: known, ...others } = devices();
  if (known !== undefined) writeOwnedRecord(KEY, others);
}
