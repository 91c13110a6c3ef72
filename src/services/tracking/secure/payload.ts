import { fromBase64, toBase64 } from "#shared/base64.ts";
import { bytesToHex } from "#src/utils/qcap/index.ts";

type Bytes = Uint8Array<ArrayBuffer>;
const bytesOf = (text: string): Bytes => new TextEncoder().encode(text);

export async function hmacSha256Hex(key: string, message: string): Promise<string> {
  if (!key) throw new Error("hmac secret required");
  const hmac = { name: "HMAC", hash: "SHA-256" };
  const imported = await crypto.subtle.importKey("raw", bytesOf(key), hmac, false, ["sign"]);
  return bytesToHex(new Uint8Array(await crypto.subtle.sign("HMAC", imported, bytesOf(message))));
}

/** IV, cipher text and tag, one behind the other. */
export async function aesGcmSeal(plain: Bytes, key: Bytes, iv: Bytes): Promise<Bytes> {
  if (key.length !== 32) throw new Error(`AES key must be 32 bytes, got ${key.length}`);
  if (iv.length !== 12) throw new Error(`GCM IV must be 12 bytes, got ${iv.length}`);
  const imported = await crypto.subtle.importKey("raw", key, "AES-GCM", false, ["encrypt"]);
  const sealed = await crypto.subtle.encrypt({ name: "AES-GCM", iv }, imported, plain);
  const whole = new Uint8Array(iv.length + sealed.byteLength);
  whole.set(iv);
  whole.set(new Uint8Array(sealed), iv.length);
  return whole;
}

export async function rsaOaepSha256Base64(publicKeyPem: string, raw: Bytes): Promise<string> {
  if (!publicKeyPem) throw new Error("publicKeyPem required");
  const der = fromBase64(publicKeyPem.replace(/-----[^-]+-----|\s/g, ""));
  if (!der) throw new Error("publicKeyPem can't be read");
  const key = await crypto.subtle.importKey("spki", der, { name: "RSA-OAEP", hash: "SHA-256" }, false, ["encrypt"]);
  return toBase64(new Uint8Array(await crypto.subtle.encrypt("RSA-OAEP", key, raw)));
}

type Keys = { publicKeyPem: string; platformKey: string; platform: string };

/** Only the gateway can read what is sent, and knows that nobody has changed it. Every key is used once. */
export async function buildSecurePayload(
  envelope: string,
  { publicKeyPem, platformKey, platform }: Keys,
): Promise<{ body: string; headers: Record<string, string> }> {
  if (!publicKeyPem) throw new Error("publicKeyPem required for secure mode");
  const key = crypto.getRandomValues(new Uint8Array(32));
  const sealed = await aesGcmSeal(bytesOf(envelope), key, crypto.getRandomValues(new Uint8Array(12)));
  const signature = await hmacSha256Hex(platformKey, envelope);
  const wrapped = await rsaOaepSha256Base64(publicKeyPem, key);
  return {
    body: toBase64(sealed),
    headers: {
      "Content-Type": "application/json",
      "X-Signature": signature,
      "X-Encryption-Params": JSON.stringify({ algorithm: "RSA-AES", key: wrapped, platform }),
    },
  };
}
