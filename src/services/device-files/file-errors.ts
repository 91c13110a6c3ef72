import { t } from "#src/i18n/error.ts";
import { changeFailureText, deviceFailureText } from "../local-server/failures/texts.ts";
import { KeptFolderError, ReadOnlyPlaceError } from "./place-rights.ts";
import { LocalHttpError, LocalServerError, LocalTransportError } from "../local-server/errors.ts";

/** There is no such file or folder on the device. */
export const NOT_FOUND_CODES: ReadonlySet<unknown> = new Set([60_001, 60_004, 62_002]);
export const PATH_NOT_ALLOWED = 64_003;
export const NAME_TAKEN = 62_017;
const INVALID_NAME = 62_022;
const NAME_TOO_LONG = 62_036;

/** From 62000 on, they are the errors of the device's own system. */
const WORDS = {
  60_001: "notFound",
  60_004: "notFound",
  60_010: "noPermission",
  60_016: "noPermission",
  60_017: "noPermission",
  60_018: "noPermission",
  62_001: "notPermitted",
  62_002: "notFound",
  62_013: "noPermission",
  [NAME_TAKEN]: "nameTaken",
  62_016: "busy",
  [INVALID_NAME]: "invalidName",
  62_027: "tooLarge",
  62_028: "noSpace",
  62_030: "readOnly",
  [NAME_TOO_LONG]: "nameTooLong",
  62_122: "noSpace",
  [PATH_NOT_ALLOWED]: "pathNotAllowed",
} as const;

/** The user's words for what a device says of a file; undefined when it has no more than a number. */
export function fileErrorMessageForCode(code: unknown): string | undefined {
  const word = WORDS[Number(code) as keyof typeof WORDS] as (typeof WORDS)[keyof typeof WORDS] | undefined;
  return word && t(`error:file.${word}`);
}

/** What the user reads when something with files has failed. The device's own words are for the log. */
export function humanizeFileError(error: unknown, fallback: string): string {
  if (error instanceof KeptFolderError) return t("error:file.keptFolder");
  if (error instanceof ReadOnlyPlaceError) return t("error:file.readOnly");
  if (isNotFound(error)) return t("error:file.notFound");
  if (error instanceof LocalServerError) {
    console.warn(`[files] the device refused with ${error.code}:`, error.message);
    return fileErrorMessageForCode(error.code) ?? changeFailureText(error, fallback);
  }
  if (error instanceof LocalTransportError || error instanceof LocalHttpError)
    return deviceFailureText(error) ?? fallback;
  return fallback;
}

/** In bytes, on the disks of all devices. */
const LONGEST_NAME = 255;

/** Fails as a device would for a name that no file can have. Some devices say of a longer one that nothing is there. */
export function refuseUnusableName(name: string): void {
  if (name === "." || name === ".." || /[/\0]/.test(name))
    throw new LocalServerError(INVALID_NAME, "no name of a file");
  if (new TextEncoder().encode(name).length > LONGEST_NAME)
    throw new LocalServerError(NAME_TOO_LONG, "the name is too long");
}

export const isNotFound = (error: unknown): boolean =>
  (error instanceof LocalServerError && (NOT_FOUND_CODES.has(error.code) || error.httpStatus === 404)) ||
  (error instanceof LocalHttpError && error.httpStatus === 404);
