import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const PREFIX = "mvapp-";

/** How devices tell this installation's pages from other clients. */
export function getAppInstanceId(): string {
  const fresh = PREFIX + crypto.randomUUID().replaceAll("-", "");
  try {
    const stored = storage.getString(STORAGE_KEYS.appInstanceId);
    if (stored?.startsWith(PREFIX) && stored.length <= 128) return stored;
    storage.setString(STORAGE_KEYS.appInstanceId, fresh);
  } catch {
    // Without storage each device token simply names another instance.
  }
  return fresh;
}
