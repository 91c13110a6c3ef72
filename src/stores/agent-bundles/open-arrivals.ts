import { canonicalSn } from "#shared/device-serial.ts";
import { dictionary, filledText, record } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MOST = 64;
const stored = dictionary(record({ deviceSn: filledText(64), importId: filledText(512) }), MOST);
const all = () => stored(readOwnedRecord(STORAGE_KEYS.agentArrivals)) ?? {};

const keep = (arrivals: ReturnType<typeof all>): boolean => writeOwnedRecord(STORAGE_KEYS.agentArrivals, arrivals);

/** An agent that a device has and hasn't unpacked yet. It may wait for the user's word, longer than this page lives. */
export function keepArrival(agentId: string, deviceSn: string, importId: string): void {
  keep(Object.fromEntries([...Object.entries(all()), [agentId, { deviceSn, importId }]].slice(-MOST)));
}

export function forgetArrival(agentId: string, importId: string): void {
  const { [agentId]: known, ...others } = all();
  if (known?.importId === importId) keep(others);
}

export const arrivalsAt = (deviceSn: string): { agentId: string; importId: string }[] =>
  Object.entries(all()).flatMap(([agentId, { deviceSn: sn, importId }]) =>
    canonicalSn(sn) === canonicalSn(deviceSn) ? { agentId, importId } : [],
  );
