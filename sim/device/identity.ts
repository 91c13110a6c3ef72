import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from "node:crypto";
import { AT_TUNNEL, signedIdentity } from "#shared/device-proof.ts";
import { type Device, keptFor } from "./device.ts";

/** With which key the device proves who it is. It is made when the device is, and never leaves it. */
export const identityOf = keptFor(() => ({
  key: generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey,
  /** The name at which others find it, where it isn't on the user's network. */
  publicName: undefined as string | undefined,
}));

const forMemory = { format: "der", type: "pkcs8" } as const;

export const rememberedIdentity = (device: Device): string =>
  identityOf(device).key.export(forMemory).toString("base64");

export function recallIdentity(device: Device, kept: string): void {
  identityOf(device).key = createPrivateKey({ key: Buffer.from(kept, "base64"), ...forMemory });
}

/** As the cloud hands it out. */
export function publicIdentity(device: Device): string {
  const { x = "", y = "" } = createPublicKey(identityOf(device).key).export({ format: "jwk" });
  return Buffer.concat([Buffer.of(4), Buffer.from(x, "base64url"), Buffer.from(y, "base64url")]).toString("base64url");
}

/** Undefined where somebody asks for a proof that is meant for another address. */
export function proofOf(device: Device, challenge: string | null, at: string | null): string | undefined {
  const { key, publicName } = identityOf(device);
  const own = [AT_TUNNEL, `${device.host}:${device.port}`, ...(publicName ? [`${publicName}:${device.port}`] : [])];
  if (!challenge || !at || !own.includes(at)) return undefined;
  const said = Buffer.from(signedIdentity({ sn: device.sn, challenge, at }));
  return sign("sha256", said, { key, dsaEncoding: "ieee-p1363" }).toString("base64url");
}
