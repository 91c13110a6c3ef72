import { PEER_DIRECTORY_PATH } from "#shared/cloud-protocol.ts";
import { filledText, finite, optional, readJson, record, text } from "#shared/readers.ts";
import { httpFetch } from "#src/utils/qcap/index.ts";
import { cloudOf, CloudMissingError, signOutSteps } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { keptByDevice } from "./kept-by-device.ts";

const LOOKUP_MS = 10_000;

const envelope = record({ code: finite, data: optional(text(512)), message: optional(text(4096)) });

/** Asks the cloud's directory once for the name under which tunnels find the device; undefined when it has none. */
export async function fetchPeerIdBySnOnce(url: string, sn: string): Promise<string | undefined> {
  const response = await httpFetch(url, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ sn }),
    signal: AbortSignal.timeout(LOOKUP_MS),
  });
  const answer = readJson(await response.text(), envelope);
  if (!response.ok || answer?.code !== 200)
    throw new Error(`getPeerIdBySn ${response.status}: ${answer?.message || "unexpected response"}`);
  return answer.data || undefined;
}

export async function fetchPeerIdBySn(sn: string): Promise<string | undefined> {
  const cloud = cloudOf();
  if (!cloud) throw new CloudMissingError();
  return fetchPeerIdBySnOnce(cloud.connectivity + PEER_DIRECTORY_PATH, sn);
}

const peerIds = keptByDevice(STORAGE_KEYS.cachedPeerIds, filledText(512));

export const getCachedPeerId = peerIds.get;
export const setCachedPeerId = peerIds.set;
export const clearCachedPeerId = peerIds.forget;
export const purgeCachedPeerIdsExcept = peerIds.keepOnly;
export const clearAllCachedPeerIds = peerIds.clear;

signOutSteps.fill("forgetPeerIds", clearAllCachedPeerIds);
