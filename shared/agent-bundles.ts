import {
  constant,
  count,
  dictionary,
  either,
  filledText,
  list,
  matching,
  oneOf,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "./readers.ts";

/** Whole agents of this computer, packed for a device. */

export const bundleId = matching(/^[\da-f-]{36}$/, 36);
const sha256 = matching(/^[\da-f]{64}$/, 64);
const number = or(count, 0);

/** What the export tool says of an agent that it can pack. */
export const foundAgent = record({ id: filledText(128), name: or(text(256), ""), source: optional(text(64)) });
export type FoundAgent = ReadBy<typeof foundAgent>;

export const builtBundle = record({
  bundleId,
  agentName: text(256),
  sessions: number,
  memoryRecords: number,
  mcpServers: number,
  plaintextSizeBytes: count,
});
export type BuiltBundle = ReadBy<typeof builtBundle>;

export const bundleDescription = record({ plaintextSizeBytes: count, plaintextSha256: sha256 });

/** An upload that a page has begun on a device. */
export const deviceTarget = record({
  bundleId,
  deviceSn: filledText(64),
  uploadId: text(256),
  token: filledText(8192),
  chunkBytes: count,
  totalChunks: count,
});
export type DeviceTarget = ReadBy<typeof deviceTarget>;
export const sentToDevice = record({ sentChunks: count, totalChunks: count, sentBytes: count, totalBytes: count });

/** A place in the cloud's object store, and whose key opens what lies there. */
export const storeTarget = record({
  bundleId,
  transferId: filledText(256),
  recipient: record({ runtimeId: text(256), keyId: text(256), publicKeyBase64url: text(256) }),
  upload: record({
    url: filledText(8192),
    method: or(text(16), "PUT"),
    headers: or(dictionary(text(8192), 64), {}),
  }),
});
export type StoreTarget = ReadBy<typeof storeTarget>;
export const sentToStore = record({ cipherSha256: sha256, cipherSizeBytes: count });

export const bundleProgress = record({ bundleId, sentBytes: count, totalBytes: count });

const bundleError = record({
  kind: oneOf(
    "bad_arguments",
    "bad_output",
    "export_failed",
    "timeout",
    "binary_missing",
    "spawn_failed",
    "upload_failed",
  ),
  message: text(2000),
});
export type BundleError = ReadBy<typeof bundleError>;
export const refusedBundle = record({ ok: constant(false), error: bundleError });

const good = { ok: constant(true) };
export const agentsAnswer = either(record({ ...good, agents: list(foundAgent) }), refusedBundle);
export const buildAnswer = either(record({ ...good, bundle: builtBundle }), refusedBundle);
export const describeAnswer = either(record({ ...good, description: bundleDescription }), refusedBundle);
export const deviceAnswer = either(record({ ...good, result: sentToDevice }), refusedBundle);
export const storeAnswer = either(record({ ...good, result: sentToStore }), refusedBundle);
export const doneAnswer = either(record(good), refusedBundle);
