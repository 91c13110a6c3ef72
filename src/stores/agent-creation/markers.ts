import { snKey } from "#shared/device-serial.ts";
import { constant, filledText, record, text, time } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

const VERSION = 2;

/** An agent that a device was asked to make. All windows see it, also after the one that asked was killed. */
const marker = record({
  version: constant(VERSION),
  deviceSn: filledText(64),
  operationId: filledText(512),
  ownerSub: filledText(512),
  createdAt: time,
  name: text(),
  description: text(),
});
export type PendingAgentCreation = NonNullable<ReturnType<typeof marker>>;

const keyOf = ({ deviceSn, operationId }: Pick<PendingAgentCreation, "deviceSn" | "operationId">) =>
  `${STORAGE_KEYS.agentCreations}${snKey(deviceSn)}:${operationId}`;

/** The user's own on one device, the oldest first. */
export const listPendingAgentCreations = (deviceSn: string, ownerSub: string): PendingAgentCreation[] =>
  storage
    .keys()
    .filter((key) => key.startsWith(STORAGE_KEYS.agentCreations))
    .flatMap((key) => marker(storage.getObject(key)) ?? [])
    .filter((one) => snKey(one.deviceSn) === snKey(deviceSn) && one.ownerSub === ownerSub)
    .toSorted((one, other) => one.createdAt - other.createdAt);

/** Settles when it is surely kept. What can't be kept isn't asked for either. */
export async function setPendingAgentCreation(pending: Omit<PendingAgentCreation, "version" | "createdAt">) {
  const written: PendingAgentCreation = { ...pending, version: VERSION, createdAt: Date.now() };
  storage.setObject(keyOf(written), written);
  await storage.onDisk().catch((error: unknown) => {
    clearPendingAgentCreation(written);
    throw error;
  });
  return written;
}

export const clearPendingAgentCreation = (pending: PendingAgentCreation): void => storage.delete(keyOf(pending));
