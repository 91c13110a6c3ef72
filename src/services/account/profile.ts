import { filledText, flag, isRecord, optional, or, record, text, type ReadBy, type Reader } from "#shared/readers.ts";
import { tokenStorage, type UserInfo } from "#src/utils/session/index.ts";
import { AuthProxyError, badAnswer } from "./auth-proxy-error.ts";
import { vornAuthedQcapJSON } from "./gateway-calls.ts";

const ME = "/api/vorn/v1/me";

/** Null empties a field; only what is left out stays as it was. */
const orEmptied =
  (reader: Reader<string>): Reader<string> =>
  (value) =>
    value === null ? "" : reader(value);

const vornProfile = record({
  user_id: filledText(768),
  username: or(text(4096), ""),
  name: optional(orEmptied(text(4096))),
  email: or(text(4096), ""),
  email_verified: optional(flag),
  phone: optional(text(100)),
  avatar: optional(orEmptied(text())),
});
type VornProfile = ReadBy<typeof vornProfile>;

function readProfile(answer: unknown): VornProfile {
  const profile = vornProfile(answer);
  if (!profile) throw badAnswer("USER_ID_MISSING", "Vorn /me response missing user_id");
  return profile;
}

export const userInfoFromVornProfile = (answer: unknown): UserInfo => userInfoOf(readProfile(answer));

function userInfoOf({ user_id, username, name = "", email, email_verified, phone, avatar }: VornProfile): UserInfo {
  const stored = tokenStorage.getUserInfo();
  const version = stored?.sub === user_id && stored.avatar === avatar ? stored.avatar_version : undefined;
  return {
    sub: user_id,
    preferred_username: username,
    name,
    nickname: "",
    email,
    ...(email_verified !== undefined && { email_verified }),
    ...(phone !== undefined && { phone_number: phone }),
    ...(avatar && { avatar, avatar_url: avatar }),
    ...(avatar && version && { avatar_version: version }),
  };
}

export async function getUserInfoViaAuthProxy(): Promise<UserInfo> {
  const profile = readProfile(await vornAuthedQcapJSON("GET", ME));
  const stored = tokenStorage.getUserInfo();
  if (stored?.sub !== profile.user_id) return userInfoOf(profile);
  // What the answer leaves out is as before; what it gives empty is empty now.
  const avatar = stored.avatar ?? stored.avatar_url;
  return userInfoOf({ name: stored.name, ...(avatar !== undefined && { avatar }), ...profile });
}

export type ProfilePatch = { name?: string; username?: string };

export async function updateVornProfile(patch: ProfilePatch): Promise<UserInfo> {
  try {
    return userInfoFromVornProfile(await vornAuthedQcapJSON("PATCH", ME, { body: patch }));
  } catch (error) {
    if (!isProfilePatchCommitted(error)) throw error;
    return getUserInfoViaAuthProxy().catch(() => {
      throw error;
    });
  }
}

/** The change was made, and only the answer with the new profile failed. */
const isProfilePatchCommitted = (error: unknown) =>
  error instanceof AuthProxyError &&
  error.reason === "UPSTREAM_LOGTO_UNAVAILABLE" &&
  isRecord(error.meta) &&
  error.meta["committed"] === true;

export type AvatarFile = { name: string; type: string; bytes: Uint8Array };

export async function uploadVornProfileAvatar({ name, type, bytes }: AvatarFile): Promise<UserInfo> {
  const boundary = `----MorvaneAvatar${Date.now().toString(36)}${Math.random().toString(36).slice(2)}`;
  const head = [
    `--${boundary}`,
    `Content-Disposition: form-data; name="avatar"; filename="${sanitizeMultipartFilename(name)}"`,
    `Content-Type: ${/^[\w.+-]+\/[\w.+-]+$/.test(type) ? type : "application/octet-stream"}`,
    "\r\n",
  ].join("\r\n");
  const body = new Blob([head, bytes as Uint8Array<ArrayBuffer>, `\r\n--${boundary}--\r\n`]);
  const answer = await vornAuthedQcapJSON("POST", `${ME}/avatar`, {
    headers: { Accept: "application/json", "Content-Type": `multipart/form-data; boundary=${boundary}` },
    body: new Uint8Array(await body.arrayBuffer()),
  });
  return { ...userInfoFromVornProfile(answer), avatar_version: Date.now() };
}

/** Neither a quote nor a line break may end the header early. */
const sanitizeMultipartFilename = (name: string) => name.replace(/["\\\p{Cc}]/gu, "_").slice(0, 200) || "avatar";
