import { isRecord } from "#shared/readers.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { normalizeStoreQappArch } from "./arch.ts";

/** What a device can do with apps of the store. */
export type StoreQappSupport = { supported: boolean; arch: string; progress: boolean; update: boolean };

/** A device that is too old says so. Any other failure is thrown: it may be able to. */
export async function probeStoreQappSupport(
  client: Pick<LocalServerClient, "getStoreRuntimeCapabilities">,
): Promise<StoreQappSupport> {
  const told = await client.getStoreRuntimeCapabilities().catch((error: unknown) => {
    if (isMissingRouteError(error)) return undefined;
    throw error;
  });
  if (told === undefined) return { supported: false, arch: "", progress: false, update: false };
  if (!isRecord(told)) throw new Error("unexpected /api/v1/store/capabilities response shape");
  const can = new Set([...told.features, ...told.methods]);
  const arch = normalizeStoreQappArch(told.arch) ?? "";
  const supported = can.has("store.qapp.install") && arch !== "";
  return {
    supported,
    arch,
    progress: supported && can.has("store.qapp.progress"),
    update: supported && can.has("store.qapp.update"),
  };
}
