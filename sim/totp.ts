import { createHmac, randomBytes } from "node:crypto";

const ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

/** The bytes of a secret as authenticators are told it. */
export function secretBytes(secret: string): Buffer | undefined {
  const bits = Array.from(secret.toUpperCase().replaceAll(/[\s=]/g, ""), (letter) => ALPHABET.indexOf(letter));
  if (!bits.length || bits.includes(-1)) return undefined;
  const all = bits.map((value) => value.toString(2).padStart(5, "0")).join("");
  return Buffer.from((all.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)));
}

export const newSecret = (): string => Array.from(randomBytes(32), (byte) => ALPHABET[byte % 32]).join("");

/** The code that holds now, as every authenticator works it out. */
export function codeAt(secret: Buffer, seconds: number, { digits = 6, period = 30, hash = "sha1" } = {}): string {
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(Math.floor(seconds / period)));
  const mac = createHmac(hash, secret).update(counter).digest();
  const at = (mac.at(-1) ?? 0) & 15;
  return String((mac.readUInt32BE(at) & 0x7fffffff) % 10 ** digits).padStart(digits, "0");
}

/** Clocks differ a little, and typing takes a while. */
export const isCodeOf = (secret: string, code: string, seconds: number): boolean => {
  const bytes = secretBytes(secret);
  return bytes !== undefined && [0, -30, 30].some((aside) => codeAt(bytes, seconds + aside) === code);
};
