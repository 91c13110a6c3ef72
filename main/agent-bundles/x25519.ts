import { createPrivateKey, createPublicKey, diffieHellman, type KeyObject } from "node:crypto";

/** The system's cryptography takes raw keys only with these beginnings. */
const PRIVATE = Buffer.from("302e020100300506032b656e04220420", "hex");
const PUBLIC = Buffer.from("302a300506032b656e032100", "hex");
const KEY_BYTES = 32;

function wrapped(beginning: Buffer, raw: Uint8Array): Buffer {
  if (raw.length !== KEY_BYTES) throw new Error("an X25519 key has 32 bytes");
  return Buffer.concat([beginning, raw]);
}
const privateKey = (raw: Uint8Array): KeyObject =>
  createPrivateKey({ key: wrapped(PRIVATE, raw), format: "der", type: "pkcs8" });
const publicKey = (raw: Uint8Array): KeyObject =>
  createPublicKey({ key: wrapped(PUBLIC, raw), format: "der", type: "spki" });

export const x25519PublicFromPrivate = (raw: Uint8Array): Buffer =>
  createPublicKey(privateKey(raw)).export({ format: "der", type: "spki" }).subarray(-KEY_BYTES);

export const x25519Shared = (own: Uint8Array, peer: Uint8Array): Buffer =>
  diffieHellman({ privateKey: privateKey(own), publicKey: publicKey(peer) });
