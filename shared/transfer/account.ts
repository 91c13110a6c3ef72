import { constant, count, flag, list, optional, or, record, text, type ReadBy } from "../readers.ts";

/** So many are named of those that are missing. All of them stand in the task's list of files. */
export const MOST_NAMED = 3;

const named = record({
  name: text(32_768),
  error: or(text(256), ""),
  /** It couldn't be opened, and nobody knows what is in it. */
  isFolder: optional(constant(true)),
});

/**
 * What has become of a transfer's files. Whoever moves them keeps it, and everybody else only reads it. `wanted` is the sum
 * of `arrived`, `present`, `failed` and `left`.
 */
export const transferAccount = record({
  wanted: count,
  arrived: count,
  /** Something of their name was there already, and the user wanted to keep that. */
  present: count,
  failed: count,
  /** Still to come: not begun, or interrupted. */
  left: count,
  /** Folders whose files nobody could find. */
  closedFolders: or(count, 0),
  /** More files may be wanted than were found until now. */
  isOpen: or(flag, false),
  failures: or(list(named, MOST_NAMED), []),
  /** Links in folders aren't followed: they could lead anywhere. */
  links: or(count, 0),
  linkNames: or(list(text(32_768), MOST_NAMED), []),
});
export type TransferAccount = ReadBy<typeof transferAccount>;

export const missingOf = ({ failed, left }: Pick<TransferAccount, "failed" | "left">): number => failed + left;

/** So many are where they belong. */
export const hereOf = ({ arrived, present }: Pick<TransferAccount, "arrived" | "present">): number => arrived + present;

/** An upload ends with it whose pictures are all on the device. */
export const NOT_IN_ALBUM = "ALBUM_UPLOAD_ATTACH_FAILED";
export const lacksOnlyAlbum = ({ errorCode }: { errorCode?: string | undefined }): boolean =>
  errorCode === NOT_IN_ALBUM;

/** Some files are where they belong, and others aren't. */
export const isPartly = (account: TransferAccount | undefined): account is TransferAccount =>
  account !== undefined && missingOf(account) > 0 && missingOf(account) < account.wanted;

/** Something is there, and something isn't: also where a folder couldn't be opened, and nobody can count what is in it. */
export const hasBroughtSome = (account: TransferAccount | undefined): boolean =>
  account !== undefined && hereOf(account) > 0 && missingOf(account) + account.closedFolders > 0;
