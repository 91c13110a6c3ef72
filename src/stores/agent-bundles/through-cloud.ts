import type { BuiltBundle, StoreTarget } from "#shared/agent-bundles.ts";
import { filledText, isOneOf, text } from "#shared/readers.ts";
import {
  beginAgentTransfer,
  completeAgentTransfer,
  dropAgentTransfer,
} from "#src/services/agent-transfers/cloud-store.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { Wish } from "./arrival.ts";

/** So often a device is asked that hasn't fetched the agent yet. */
const MOST_LOOKS = 900;

type Around = {
  /** Whether there is only a tunnel to the device, which is narrow. */
  isFar: boolean;
  /** Encrypts the bundle for this recipient alone, and brings it there. */
  send: (target: StoreTarget) => Promise<{ cipherSha256: string; cipherSizeBytes: number }>;
  pause: () => Promise<unknown>;
};

/**
 * Brings an agent over the cloud's store, which can't read it. Answers the device's job, or undefined when nothing came of
 * it and the agent can go straight.
 */
export async function sendThroughCloud(
  client: LocalServerClient,
  { bundleId, agentName }: BuiltBundle,
  wish: Wish,
  { isFar, send, pause }: Around,
): Promise<string | undefined> {
  if (!isFar || !isOneOf<string>((await client.getAgentImportCapabilities()).transports, "cloud")) return undefined;
  const begin = async () => {
    // The device comes first, or something would wait in the cloud for nobody.
    const key = await client.getAgentImportRecipientKey();
    return [key, await beginAgentTransfer({ deviceSn: client.deviceSn, agentName, onConflict: "ask" })] as const;
  };
  const [key, place] = await begin().catch((error: unknown) => {
    console.info("[agent-bundles] there is no way through the cloud:", error);
    return [];
  });
  if (!key || !place) return undefined;
  const { transfer_id: transferId, upload } = place;
  const importOf = async () => filledText(512)((await client.getAgentImportTransferFlow(transferId))?.["import_id"]);
  const word = (name: string) => text(256)(key[name]) ?? "";
  const recipient = { runtimeId: word("runtime_id"), keyId: word("key_id"), publicKeyBase64url: word("public_key") };
  try {
    if (wish.isStopped) throw new Error("it was stopped");
    const { cipherSha256: sha256, cipherSizeBytes: size } = await send({ bundleId, transferId, recipient, upload });
    await completeAgentTransfer(transferId, { sha256, size });
    for (let look = 0; look < MOST_LOOKS && !wish.isStopped; look++) {
      const importId = await importOf().catch(() => undefined);
      if (importId !== undefined) return importId;
      await pause();
    }
    throw new Error(wish.isStopped ? "it was stopped" : "the device hasn't fetched it");
  } catch (error) {
    const isDropped = await dropAgentTransfer(transferId).then(
      () => true,
      () => false,
    );
    // The device may have been faster.
    const importId = await importOf().catch(() => undefined);
    if (importId !== undefined) return importId;
    // What may still arrive mustn't come a second time.
    if (!isDropped || wish.isStopped) throw error;
    console.warn("[agent-bundles] an agent doesn't get through the cloud, and goes straight:", error);
    return undefined;
  }
}
