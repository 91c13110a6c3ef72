import { verify } from "node:crypto";
import { count, list, mapped, matching, type ReadBy, type Reader, record, text } from "#shared/readers.ts";
import { compareRendererVersions, isSafeVersion } from "./versions.ts";

const MAX_REVOKED_VERSIONS = 1000;

const filled: Reader<string> = mapped(text(), (value) => value.trim() || undefined);
const version = mapped(filled, (value) => (isSafeVersion(value) ? value : undefined));
const sha256 = mapped(filled, matching(/^[0-9a-f]{64}$/i));

/** Says which pages are the newest, where they lie and which application can show them. */
export const validateManifestShape = record({ version, minShell: filled, url: filled, sha256, signature: filled });
export type RendererOtaManifest = ReadBy<typeof validateManifestShape>;

/** Too many versions, or something that is no list, must not read as "nothing is revoked". */
const revokedVersions: Reader<string[]> = mapped(list(text(), MAX_REVOKED_VERSIONS + 1), (versions) =>
  versions.length > MAX_REVOKED_VERSIONS ? undefined : versions,
);
const absent: Reader<null> = (value) => (value === undefined || value === null ? null : undefined);
const orAbsent =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    absent(value) === null ? null : reader(value);

/** Versions that must not run any more. Of several lists the one with the highest number holds. */
export const validateRevocationShape = record({
  seq: count,
  signature: filled,
  minVersion: orAbsent(filled),
  revokedVersions: orAbsent(revokedVersions),
});
export type RendererRevocationList = ReadBy<typeof validateRevocationShape>;

export function isRevoked(candidate: string, revocation: RendererRevocationList | undefined): boolean {
  if (!revocation) return false;
  const { minVersion, revokedVersions: revoked } = revocation;
  return (
    (revoked ?? []).includes(candidate) || (minVersion !== null && compareRendererVersions(candidate, minVersion) < 0)
  );
}

/** What is signed: the document's fields in a fixed order, behind a word that keeps one kind from passing as another. */
export const manifestSigningText = (manifest: Omit<RendererOtaManifest, "signature">): string =>
  JSON.stringify(["renderer-manifest", manifest.version, manifest.minShell, manifest.url, manifest.sha256]);

export const revocationSigningText = (revocation: Omit<RendererRevocationList, "signature">): string =>
  JSON.stringify(["renderer-revocation", revocation.seq, revocation.minVersion, revocation.revokedVersions]);

export const verifyManifestSignature = (manifest: RendererOtaManifest, keys: readonly string[]): boolean =>
  isSigned(manifestSigningText(manifest), manifest.signature, keys);

export const verifyRevocationSignature = (revocation: RendererRevocationList, keys: readonly string[]): boolean =>
  isSigned(revocationSigningText(revocation), revocation.signature, keys);

/** Any of the keys will do, so that a new one can be brought in before the old one goes. */
function isSigned(content: string, signature: string, keys: readonly string[]): boolean {
  const bytes = Buffer.from(signature, "base64");
  if (bytes.length === 0) return false;
  return keys.some((key) => {
    try {
      return verify(null, Buffer.from(content), key, bytes);
    } catch {
      return false;
    }
  });
}
