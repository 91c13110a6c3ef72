import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Log } from "#platform/shell.ts";
import type { BundleStore } from "./bundle-store.ts";
import { captureMainOperationalFailure } from "../diagnostics/failures.ts";
import { downloadZip, fetchManifest, fetchRevocation } from "./fetch-update.ts";
import { cleanupOldVersions, landBundle } from "./land-bundle.ts";
import { verifyManifestSignature } from "./signed-documents.ts";

export type UpdateSource = {
  manifestUrls: readonly string[];
  revocationUrls: readonly string[];
  /** Public keys in PEM form. */
  keys: readonly string[];
  republish: boolean;
};
type Options = {
  store: BundleStore;
  source: UpdateSource;
  /** Versions whose files a window may still ask for. */
  inUse: () => ReadonlySet<string>;
  log: Log;
};

/**
 * Looks for newer pages and lands them beside those that run. Nothing is unpacked that isn't signed, and only the last
 * step, a single file, makes them count. Throws only when landing fails.
 */
export async function runBackgroundRendererUpdate({
  store,
  source,
  inUse,
  log,
}: Options): Promise<{ updated: false } | { updated: true; version: string }> {
  const none = { updated: false } as const;
  const failed = (stage: string, reason: string, detail?: { update_version: string; error?: unknown }) => {
    log("warning", `[renderer-ota] ${stage}: ${reason}`, detail);
    const details = detail && { update_version: detail.update_version };
    captureMainOperationalFailure({ operation: "renderer_ota", stage, reason, details });
    return none;
  };
  try {
    const revocation = await fetchRevocation(source.revocationUrls, source.keys);
    if (revocation) store.revoke(revocation);
  } catch (error) {
    log("warning", "[renderer-ota] the list of revoked versions couldn't be stored", error);
  }

  const found = await fetchManifest(source.manifestUrls);
  if (!found) return failed("manifest", "manifest_unavailable");
  const { manifest, from } = found;
  const { version } = manifest;
  if (!store.shouldAdoptUpdate(manifest, source.republish)) return none;
  if (!verifyManifestSignature(manifest, source.keys))
    return failed("verify", "signature_invalid", { update_version: version });

  const before = store.active;
  const zip = join(store.folder, `${version}.zip.tmp`);
  try {
    if (!store.hasLanded(manifest)) {
      await mkdir(store.folder, { recursive: true });
      let sha256;
      try {
        sha256 = await downloadZip(URL.parse(manifest.url, from), zip);
      } catch (error) {
        return failed("download", "download_failed", { update_version: version, error });
      }
      if (sha256 !== manifest.sha256.toLowerCase())
        return failed("verify", "hash_mismatch", { update_version: version });
      if (inUse().has(version)) throw new Error("a bundle that is in use isn't replaced");
      await landBundle(store.folder, version, zip);
    }
    store.activate(manifest);
    const keep = [version, before, store.good, ...inUse()].filter((kept) => kept !== undefined);
    await cleanupOldVersions(store.folder, new Set(keep));
  } catch (error) {
    failed("install", "install_failed", { update_version: version });
    throw error;
  } finally {
    await rm(zip, { force: true });
  }
  return { updated: true, version };
}
