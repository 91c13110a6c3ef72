import {
  constant,
  filledText,
  finite,
  isRecord,
  mapped,
  matching,
  optional,
  record,
  type ReadBy,
} from "#shared/readers.ts";
import { customKind, type CustomKind } from "#src/services/connectors/custom/records.ts";
import { getRegion, tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.connectorCreationReceipts;
const LIFETIME_MS = 30 * 86_400_000;
const MOST_IN_SCOPE = 32;
const MOST = 4096;
const MOST_SCOPES = 128;

const receipt = mapped(
  record({
    version: constant(2),
    creationProtocol: optional(constant("registered-v1")),
    ownerUserId: filledText(768),
    authorityScope: filledText(1024),
    agentId: filledText(512),
    sessionId: filledText(512),
    cardKey: filledText(1024),
    kind: customKind,
    deviceSn: optional(filledText(64)),
    idempotencyKey: matching(/^connector-create-/, 128),
    createdAt: finite,
    expiresAt: finite,
  }),
  (read) => (read.expiresAt > read.createdAt ? read : undefined),
);
/** A creation whose outcome may still be open. It holds no part of what is created. */
export type ConnectorCreationReceipt = ReadBy<typeof receipt>;
/** What a creation belongs to: a card of a chat, or a form of the settings. */
export type CreationPlace = Pick<ConnectorCreationReceipt, "agentId" | "sessionId" | "cardKey" | "kind">;

/** Whose creations they are; none without a sign-in. */
export function currentConnectorCreationAuthorityScope(): string | undefined {
  const owner = tokenStorage.getUserSub();
  return owner && JSON.stringify([getRegion(), owner]);
}

export function currentReceipts(): ConnectorCreationReceipt[] {
  const stored = storage.readObject(KEY);
  if (stored.kind === "corrupt") storage.delete(KEY);
  if (stored.kind !== "ok" || !Array.isArray(stored.value)) return [];
  const kept = stored.value.flatMap((one) => (isRecord(one) ? (receipt(one) ?? []) : []));
  if (kept.length < stored.value.length) storage.setObject(KEY, kept);
  return kept;
}

export const listConnectorCreationReceipts = (scope: string): ConnectorCreationReceipt[] =>
  currentReceipts().filter(({ authorityScope }) => authorityScope === scope);

const isSamePlace = (one: CreationPlace, other: CreationPlace) =>
  (["agentId", "sessionId", "cardKey", "kind"] as const).every((name) => one[name] === other[name]);

export const findConnectorCreationReceipt = (
  scope: string,
  place: CreationPlace,
): ConnectorCreationReceipt | undefined => listConnectorCreationReceipts(scope).find((one) => isSamePlace(one, place));

export function clearConnectorCreationReceipt(idempotencyKey: string): void {
  const all = currentReceipts();
  const left = all.filter((one) => one.idempotencyKey !== idempotencyKey);
  if (left.length < all.length) storage.setObject(KEY, left);
}

export const connectorCreationReceiptUsesRegisteredProtocol = ({
  creationProtocol,
}: ConnectorCreationReceipt): boolean => creationProtocol === "registered-v1";

const reserved = new Map<string, number>();

/** Room for a receipt that is about to be stored. The result gives it back, once. */
export function reserveConnectorCreationReceiptSlot(given: string): () => void {
  const scope = given.trim();
  if (!scope) throw new Error("connector_creation_owner_missing");
  const all = currentReceipts();
  const scopes = new Set([...all.map(({ authorityScope }) => authorityScope), ...reserved.keys()]);
  const own = all.filter(({ authorityScope }) => authorityScope === scope).length + (reserved.get(scope) ?? 0);
  const total = all.length + [...reserved.values()].reduce((sum, count) => sum + count, 0);
  if (own >= MOST_IN_SCOPE || total >= MOST || (!scopes.has(scope) && scopes.size >= MOST_SCOPES)) {
    throw new Error("connector_creation_receipt_recovery_required");
  }
  reserved.set(scope, (reserved.get(scope) ?? 0) + 1);
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    const left = (reserved.get(scope) ?? 1) - 1;
    if (left > 0) reserved.set(scope, left);
    else reserved.delete(scope);
  };
}

type NewReceipt = Omit<ConnectorCreationReceipt, "version" | "creationProtocol" | "createdAt" | "expiresAt">;

/** Windows share the list, so it is looked at again at the moment of writing. */
export function persistConnectorCreationReceipt(input: NewReceipt, now = Date.now()): ConnectorCreationReceipt {
  const all = currentReceipts();
  const same = all.find(
    (one) =>
      one.ownerUserId === input.ownerUserId && one.authorityScope === input.authorityScope && isSamePlace(one, input),
  );
  if (same && same.idempotencyKey !== input.idempotencyKey) throw new Error("connector_creation_receipt_conflict");
  if (same) return same;
  const own = all.filter(({ authorityScope }) => authorityScope === input.authorityScope).length;
  const scopes = new Set(all.map(({ authorityScope }) => authorityScope));
  const isFull = own >= MOST_IN_SCOPE || all.length >= MOST || (own === 0 && scopes.size >= MOST_SCOPES);
  if (isFull) throw new Error("connector_creation_receipt_capacity");
  const stored: ConnectorCreationReceipt = {
    version: 2,
    creationProtocol: "registered-v1",
    ...input,
    createdAt: now,
    expiresAt: now + LIFETIME_MS,
  };
  storage.setObject(KEY, [...all, stored]);
  return stored;
}

/** The place of a form in the settings. Another device has forms of its own, so that neither blocks the other. */
export const settingsPlace = (kind: CustomKind, deviceSn: string | undefined): CreationPlace => ({
  agentId: "settings",
  sessionId: "settings",
  cardKey: JSON.stringify(["connections", deviceSn ?? ""]),
  kind,
});
