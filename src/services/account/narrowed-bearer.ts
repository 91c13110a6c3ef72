import { toBase64Url } from "#shared/base64.ts";
import { snKey } from "#shared/device-serial.ts";

const bytes = (text: string) => new TextEncoder().encode(text);

/**
 * What a device gets so that the cloud believes it whose it is: it opens nothing but that device. The account's token itself
 * never leaves for a device. Of its three parts this has all but the signature; the device stands there instead, signed with
 * the whole token. The cloud can make that again, and nobody else gets from it to the token. Undefined without a token.
 */
export async function narrowedBearer(token: string | undefined, deviceSn: string): Promise<string | undefined> {
  const [head, claims, signature] = token?.split(".") ?? [];
  if (!token || signature === undefined) return undefined;
  const said = `${head}.${claims}.${toBase64Url(bytes(snKey(deviceSn)))}`;
  const key = await crypto.subtle.importKey("raw", bytes(token), { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
  return `${said}.${toBase64Url(new Uint8Array(await crypto.subtle.sign("HMAC", key, bytes(said))))}`;
}
