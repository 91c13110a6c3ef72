import { request } from "#src/services/account/index.ts";

const BASE = "/agent/v1/api/store";

/** Takes a submission back before anybody looks at it. */
export async function cancelStoreSubmission(submissionId: string): Promise<void> {
  await request(`${BASE}/submissions/${encodeURIComponent(submissionId)}/cancel`, { method: "POST", body: {} });
}

/** Takes an app of the user's own out of the store. */
export async function authorTakeDownStoreAsset(assetId: string, releaseId?: string): Promise<void> {
  const body = releaseId ? { release_id: releaseId } : {};
  await request(`${BASE}/assets/${encodeURIComponent(assetId)}/take-down`, { method: "POST", body });
}
