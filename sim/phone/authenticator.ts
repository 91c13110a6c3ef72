import { createHmac } from "node:crypto";
import type { PhonePart } from "./parts.ts";

const ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

function bytesOf(secret: string): Buffer | undefined {
  const bits = Array.from(secret.toUpperCase().replaceAll(/[\s=]/g, ""), (letter) => ALPHABET.indexOf(letter));
  if (!bits.length || bits.includes(-1)) return undefined;
  const all = bits.map((value) => value.toString(2).padStart(5, "0")).join("");
  return Buffer.from((all.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)));
}

/** The code that holds now, as every authenticator works it out. */
export function codeAt(secret: Buffer, seconds: number, { digits = 6, period = 30, hash = "sha1" } = {}): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(Math.floor(seconds / period)));
  const mac = createHmac(hash, secret).update(counter).digest();
  const at = (mac.at(-1) ?? 0) & 15;
  return String((mac.readUInt32BE(at) & 0x7fffffff) % 10 ** digits).padStart(digits, "0");
}

/** Knows the codes of accounts that want a second proof. */
export const authenticator: PhonePart = {
  name: "Authenticator",
  reads: (text, { world }) => {
    const address = URL.parse(text);
    if (address?.protocol !== "otpauth:" || address.host !== "totp") return undefined;
    const { searchParams } = address;
    const secret = bytesOf(searchParams.get("secret") ?? "");
    if (!secret) return { title: "Authenticator", text: "This code holds no secret that can be read." };
    const code = codeAt(secret, world.now() / 1000, {
      digits: Number(searchParams.get("digits")) || 6,
      period: Number(searchParams.get("period")) || 30,
      hash: (searchParams.get("algorithm") ?? "SHA1").toLowerCase(),
    });
    return { title: code, text: `The code for ${decodeURIComponent(address.pathname.slice(1))}` };
  },
};
