import {
  PLANNER_GRANT_REVOKE_OUTBOX_KEY,
  serializePlannerGrantRevokeOutboxForReset,
} from "#src/services/local-server/planner-grants/revoke.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

/** The user's own choices, and work on devices that would otherwise be left half done. */
const surviving: ReadonlySet<string> = new Set([
  STORAGE_KEYS.theme,
  STORAGE_KEYS.language,
  STORAGE_KEYS.agentImportInflight,
  STORAGE_KEYS.agentImportOrphans,
  // Without it all of this would seem lost, and come back.
  STORAGE_KEYS.storageEdition,
]);

/** Signs out, forgets what this computer remembers and starts the page anew. */
export async function resetApplication(): Promise<void> {
  try {
    await useAuthStore.getState().logout({ reload: false });
  } catch (error) {
    console.warn("[cache-reset] logout failed (proceeding):", error);
  }
  const revokes = serializePlannerGrantRevokeOutboxForReset();
  // What survives is never gone: another window that finds no theme would store its own.
  storage.deleteMany(storage.keys().filter((key) => !surviving.has(key)));
  if (revokes) storage.setString(PLANNER_GRANT_REVOKE_OUTBOX_KEY, revokes);
  await storage.onDisk().catch(() => {});
  await signOutSteps.run("reload");
}
