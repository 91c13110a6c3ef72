import {
  cancelCustomConnectionCreationIntent,
  createInCloud,
  customConnectionCreationIdempotencyKey,
  customConnectionCreationIntentCapability,
  getCustomConnectionCreationIntent,
  registerCustomConnectionCreationIntent,
  sealLegacyCustomConnectionCreationIntent,
  updateInCloud,
} from "#src/services/connectors/custom/cloud.ts";
import { type CustomConnectionPayload, isStoredAs } from "#src/services/connectors/custom/payload.ts";
import type { CustomConnection } from "#src/services/connectors/custom/records.ts";
import { pause } from "#src/utils/pause.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { storage } from "#src/utils/storage/index.ts";
import {
  captureCustomMCPDevice,
  changeDeviceMCPConfiguration,
  CustomConnectionPreflightError,
  saveDeviceMCPConfiguration,
} from "./device.ts";
import {
  clearConnectorCreationReceipt,
  type ConnectorCreationReceipt,
  connectorCreationReceiptUsesRegisteredProtocol,
  type CreationPlace,
  currentConnectorCreationAuthorityScope,
  findConnectorCreationReceipt,
  listConnectorCreationReceipts,
  persistConnectorCreationReceipt,
  reserveConnectorCreationReceiptSlot,
} from "./receipts.ts";

const MOST_READINGS = 8;
const MOST_RECEIPTS = 32;
const waitBefore = (attempt: number) => pause(Math.min(250 * 2 ** attempt, 2000));
const isUnknown = (error: unknown) => (error as { status?: unknown }).status === 404;

/** Fails as soon as somebody else is signed in. */
function ownerCheck(): { scope: string; check: () => void } {
  const scope = currentConnectorCreationAuthorityScope();
  if (!scope) throw new Error("connector_creation_owner_missing");
  const check = () => {
    if (currentConnectorCreationAuthorityScope() !== scope) throw new Error("connector_creation_owner_changed");
  };
  return { scope, check };
}

/** The connection that a broken-off creation has made after all. Undefined when it made none, and never will. */
async function outcomeOf(receipt: ConnectorCreationReceipt, check: () => void): Promise<CustomConnection | undefined> {
  const { idempotencyKey: key } = receipt;
  for (let attempt = 0; attempt < MOST_READINGS; attempt++) {
    check();
    const isLast = attempt === MOST_READINGS - 1;
    try {
      // Whoever asks wants to begin anew, so what hasn't begun by now mustn't begin later.
      const answer = isLast
        ? await cancelCustomConnectionCreationIntent(key)
        : await getCustomConnectionCreationIntent(key);
      check();
      // Without a connection it has been deleted since.
      if (answer.status === "succeeded") return answer.connection;
      if (["cancelled", "sealed", "failed"].includes(answer.status)) return undefined;
      if (answer.status === "registered") {
        const cancelled = await cancelCustomConnectionCreationIntent(key);
        check();
        if (cancelled.status === "succeeded" && cancelled.connection) return cancelled.connection;
        if (cancelled.status !== "creating") return undefined;
      }
    } catch (error) {
      check();
      if (!isUnknown(error)) throw error;
      if (connectorCreationReceiptUsesRegisteredProtocol(receipt)) {
        // One that was registered a moment ago may not be seen yet.
        if (attempt >= 2) return undefined;
      } else {
        const sealed = await sealLegacyCustomConnectionCreationIntent(key);
        check();
        if (sealed.status === "succeeded" && sealed.connection) return sealed.connection;
        if (sealed.status === "sealed") return undefined;
      }
    }
    if (!isLast) await waitBefore(attempt);
  }
  throw new Error("connector_creation_pending");
}

/** What has to happen with a new connection before its creation is forgotten. */
export type FinishCreation = (made: CustomConnection) => Promise<void>;

/** Looks what became of a creation that was broken off here, and finishes it. */
export async function recoverCreation(
  place: CreationPlace,
  finish?: FinishCreation,
): Promise<CustomConnection | undefined> {
  const { scope, check } = ownerCheck();
  const receipt = findConnectorCreationReceipt(scope, place);
  if (!receipt) return undefined;
  const made = await outcomeOf(receipt, check);
  if (made) await finish?.(made);
  clearConnectorCreationReceipt(receipt.idempotencyKey);
  return made;
}

/** Old receipts whose creation the cloud has forgotten make room for new ones. */
async function makeRoom(scope: string, check: () => void): Promise<void> {
  const old = listConnectorCreationReceipts(scope).toSorted((a, b) => a.createdAt - b.createdAt);
  for (const { idempotencyKey: key } of old) {
    if (listConnectorCreationReceipts(scope).length < MOST_RECEIPTS) return;
    try {
      await getCustomConnectionCreationIntent(key);
    } catch (error) {
      if (isUnknown(error)) clearConnectorCreationReceipt(key);
    }
    check();
  }
}

/** Undefined when it has been deleted since. */
async function renew(made: CustomConnection, payload: CustomConnectionPayload): Promise<CustomConnection | undefined> {
  try {
    return await (payload.kind === "custom_mcp"
      ? changeDeviceMCPConfiguration(made, payload)
      : updateInCloud(made.id, payload));
  } catch (error) {
    if (isUnknown(error)) return undefined;
    throw error;
  }
}

type Creation = {
  place: CreationPlace;
  payload: CustomConnectionPayload;
  /** Asked right before the connection is made; by then the user may have gone to another device. */
  isWanted?: () => boolean;
  finish?: FinishCreation | undefined;
};

/**
 * Makes a connection exactly once, whatever breaks on the way: it is registered under a key, the key is remembered here,
 * and whoever comes back asks first what became of it. An older cloud has no such keys; it is asked once.
 */
export async function createCustomConnection({
  place,
  payload,
  isWanted = () => true,
  finish,
}: Creation): Promise<CustomConnection> {
  let renewed: CustomConnection | undefined;
  await recoverCreation(place, async (earlier) => {
    // What was made before the page broke off is in the list. Whoever wants the same again gets that one, as it is now.
    if (isStoredAs(earlier, payload)) renewed = await renew(earlier, payload);
    await finish?.(earlier);
  });
  if (renewed) return renewed;
  const { scope, check } = ownerCheck();
  const capability = await customConnectionCreationIntentCapability();
  check();
  if (capability === "legacy") {
    if (!isWanted()) throw new CustomConnectionPreflightError("wrong_device");
    const made = await (payload.kind === "custom_mcp"
      ? saveDeviceMCPConfiguration(payload, { creationKey: customConnectionCreationIdempotencyKey() })
      : createInCloud(payload));
    check();
    await finish?.(made);
    return made;
  }
  if (capability !== "supported") throw new Error("connector_creation_intent_unsupported");
  await makeRoom(scope, check);
  const release = reserveConnectorCreationReceiptSlot(scope);
  const key = customConnectionCreationIdempotencyKey();
  try {
    await registerCustomConnectionCreationIntent(key);
    check();
    const deviceSn = captureCustomMCPDevice()?.deviceSn;
    const ownerUserId = tokenStorage.getUserSub() ?? "";
    const receipt = { ...place, ownerUserId, authorityScope: scope, idempotencyKey: key };
    persistConnectorCreationReceipt({ ...receipt, ...(deviceSn && { deviceSn }) });
    await storage.onDisk();
    check();
    if (!isWanted()) {
      await cancelCustomConnectionCreationIntent(key).catch(() => {});
      clearConnectorCreationReceipt(key);
      throw new CustomConnectionPreflightError("wrong_device");
    }
    return await make(payload, key, check, finish);
  } finally {
    release();
  }
}

/** A lost answer is looked up, never asked for again. */
async function make(
  payload: CustomConnectionPayload,
  key: string,
  check: () => void,
  finish: FinishCreation = async () => {},
): Promise<CustomConnection> {
  const forget = async (made: CustomConnection) => {
    check();
    await finish(made);
    clearConnectorCreationReceipt(key);
    return made;
  };
  try {
    return forget(
      payload.kind === "custom_mcp"
        ? await saveDeviceMCPConfiguration(payload, { creationKey: key })
        : await createInCloud(payload, key),
    );
  } catch (error) {
    check();
    const outcome = await cancelCustomConnectionCreationIntent(key).catch(() => undefined);
    check();
    if (outcome?.status === "succeeded" && outcome.connection) return forget(outcome.connection);
    // Nothing can come of it any more, so the next try begins afresh.
    if (outcome && outcome.status !== "creating") clearConnectorCreationReceipt(key);
    throw error;
  }
}
