import { t } from "#src/i18n/index.ts";
import { decimalText } from "../size-text.ts";

const MEBIBYTE = 1024 * 1024;
/** Of a picture on the device. */
export const MAX_ORIGINAL_IMAGE_SIZE_BYTES = 20 * MEBIBYTE;
/** Of the smaller one that travels in a message. */
export const MAX_IMAGE_SIZE_BYTES = 5 * MEBIBYTE;

/** What is wrong with the size, in the user's words. */
function problemWith(bytes: number, max: number): string | undefined {
  if (bytes <= 0) return t("common:media.imageEmpty");
  if (bytes <= max) return undefined;
  return t("common:media.imageTooLarge", { size: decimalText(bytes / MEBIBYTE, 1), max: max / MEBIBYTE });
}

export const validateOriginalImageSize = (bytes: number): string | undefined =>
  problemWith(bytes, MAX_ORIGINAL_IMAGE_SIZE_BYTES);
export const validateImageSize = (bytes: number): string | undefined => problemWith(bytes, MAX_IMAGE_SIZE_BYTES);
