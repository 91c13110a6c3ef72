import {
  constants,
  createDecipheriv,
  createHmac,
  generateKeyPairSync,
  type KeyPairKeyObjectResult,
  privateDecrypt,
} from "node:crypto";
import { TRACKING_SETTINGS, type TrackingGateway } from "#shared/cloud-addresses.ts";
import { filledText, plainRecord, readJson, record } from "#shared/readers.ts";
import { noBody, routesOf } from "../../http/routes.ts";
import type { Cloud } from "../cloud.ts";
import { pages } from "../families.ts";

let made: KeyPairKeyObjectResult | undefined;
const keys = () => (made ??= generateKeyPairSync("rsa", { modulusLength: 2048 }));
const PLATFORM_KEY = "sim";

export const simulatedGateway = (gateway: string): TrackingGateway => ({
  gateway,
  key: PLATFORM_KEY,
  publicKey: keys().publicKey.export({ type: "spki", format: "pem" }).toString().trim(),
});
export const trackingSettings = (gateway: string): Record<string, string> => {
  const { key, publicKey } = simulatedGateway(gateway);
  return {
    [TRACKING_SETTINGS.gateway]: gateway,
    [TRACKING_SETTINGS.key]: key,
    [TRACKING_SETTINGS.publicKey]: publicKey,
  };
};

const parameters = record({ algorithm: filledText(40), key: filledText(1000), platform: filledText(40) });

/** The envelope, if it was locked for this gateway and nobody has changed it. */
function opened(body: string, signature: string, given: string): string | undefined {
  const { key } = readJson(given, parameters) ?? {};
  if (!key) return undefined;
  try {
    const padding = { key: keys().privateKey, padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: "sha256" };
    const secret = privateDecrypt(padding, Buffer.from(key, "base64"));
    const sealed = Buffer.from(body, "base64");
    const cipher = createDecipheriv("aes-256-gcm", secret, sealed.subarray(0, 12));
    cipher.setAuthTag(sealed.subarray(-16));
    const envelope = Buffer.concat([cipher.update(sealed.subarray(12, -16)), cipher.final()]).toString("utf8");
    return createHmac("sha256", PLATFORM_KEY).update(envelope).digest("hex") === signature ? envelope : undefined;
  } catch {
    return undefined;
  }
}

const route = routesOf<Cloud>();
export const trackingGateway = pages([
  route("POST", "/api/v1/tracking/secure/event", noBody, ({ bytes, headers }, cloud) => {
    const [signature, given] = [headers["x-signature"], headers["x-encryption-params"]].map(String);
    const raw = opened(bytes.toString("utf8"), signature ?? "", given ?? "");
    const event = raw === undefined ? undefined : readJson(raw, plainRecord);
    if (!raw || !event) return { status: 401 };
    cloud.tracked.push({ raw, event });
    return { status: 200, json: { code: 0 } };
  }),
]);
