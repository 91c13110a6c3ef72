import {
  createDecipheriv,
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
} from "node:crypto";
import { count, filledText, record } from "#shared/readers.ts";

const headerOf = record({
  transfer_id: filledText(256),
  key_id: filledText(256),
  sender_public_key: filledText(64),
  frame_bytes: count,
  plaintext_size: count,
  plaintext_sha256: filledText(64),
});

/** A device's own key for bundles that come through the cloud, and what opens them. */
export function recipientKey() {
  const { privateKey, publicKey } = generateKeyPairSync("x25519");
  const der = privateKey.export({ format: "der", type: "pkcs8" });
  return {
    publicKeyBase64url: publicKey.export({ format: "jwk" }).x ?? "",
    open: (sealed: Buffer) => open(der, sealed),
  };
}

/** Throws for whatever isn't exactly what was sealed. */
function open(privateDer: Buffer, sealed: Buffer): Buffer {
  const end = sealed.indexOf("\n") + 1;
  const line = sealed.subarray(0, end);
  const header = headerOf(JSON.parse(line.toString("utf8")));
  if (!header) throw new Error("no such header");
  const shared = diffieHellman({
    privateKey: createPrivateKey({ key: privateDer, format: "der", type: "pkcs8" }),
    publicKey: createPublicKey({ key: { kty: "OKP", crv: "X25519", x: header.sender_public_key }, format: "jwk" }),
  });
  const key = Buffer.from(hkdfSync("sha256", shared, "qai1", line, 32));
  const frames: Buffer[] = [];
  const step = header.frame_bytes + 16;
  for (let at = end; at < sealed.length; at += step) {
    const frame = sealed.subarray(at, at + step);
    const nonce = Buffer.alloc(12);
    nonce.writeUIntBE(frames.length, 6, 6);
    const isLast = at + step >= sealed.length;
    const decipher = createDecipheriv("aes-256-gcm", key, nonce).setAAD(Buffer.from([Number(isLast)]));
    decipher.setAuthTag(frame.subarray(-16));
    frames.push(Buffer.concat([decipher.update(frame.subarray(0, -16)), decipher.final()]));
  }
  const plain = Buffer.concat(frames);
  const digest = createHash("sha256").update(plain).digest("hex");
  if (plain.length !== header.plaintext_size || digest !== header.plaintext_sha256) throw new Error("another content");
  return plain;
}
