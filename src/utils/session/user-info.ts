import { filledText, finite, flag, or, optional, record, text, type ReadBy } from "#shared/readers.ts";

const words = or(text(4096), "");

/** The profile of an account. */
export const userInfo = record({
  /** The account's subject: the owner id of everything that is stored for it. */
  sub: filledText(768),
  preferred_username: words,
  name: words,
  nickname: words,
  email: words,
  email_verified: optional(flag),
  phone_number: optional(text(100)),
  avatar: optional(filledText()),
  avatar_url: optional(filledText()),
  /** When this computer has changed the picture, whose address may stay the same. */
  avatar_version: optional(finite),
});
export type UserInfo = ReadBy<typeof userInfo>;
