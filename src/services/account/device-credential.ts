import { toBase64Url } from "#shared/base64.ts";
import { snKey } from "#shared/device-serial.ts";
import { dictionary, filledText } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.deviceIdentityKeys;
const stored = dictionary(filledText(128));
const known = (): Record<string, string> => stored(storage.getObject(KEY)) ?? {};

/**
 * With which a device proves who it is, as the account's list has it. All windows know it, and a list without it takes none
 * away.
 */
export function expectIdentity(deviceSn: string, key: string | undefined): void {
  if (key && identityKeyOf(deviceSn) !== key) storage.keep(KEY, { ...known(), [snKey(deviceSn)]: key });
}
export const identityKeyOf = (deviceSn: string): string | undefined => known()[snKey(deviceSn)];
export const forgetIdentities = (): void => storage.delete(KEY);
export function forgetIdentity(deviceSn: string): void {
  const { [snKey(deviceSn)]: gone, ...others } = known();
  if (gone !== undefined) storage.keep(KEY, others);
}

/**
 * What a device gets so that the cloud believes it whose it is. A cloud that names the device's key also takes a token that
 * opens nothing but this device; both are our own guess, which no real cloud has confirmed. From any other one the device
 * gets the account's token itself, as the protocol has it.
 */
export async function credentialFor(deviceSn: string, token: string | undefined): Promise<string | undefined> {
  return token && identityKeyOf(deviceSn) ? narrowed(token, snKey(deviceSn)) : token;
}

const bytes = (text: string) => new TextEncoder().encode(text);

/**
 * Of the token's three parts it has all but the signature; the device stands there instead, signed with the whole token. The
 * cloud can make that again, and nobody else gets from it to the token.
 */
async function narrowed(token: string, sn: string): Promise<string> {
  const said = [...token.split(".").slice(0, 2), toBase64Url(bytes(sn))].join(".");
  const key = await crypto.subtle.importKey("raw", bytes(token), { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
  return `${said}.${toBase64Url(new Uint8Array(await crypto.subtle.sign("HMAC", key, bytes(said))))}`;
}
