import { cut } from "#shared/cut.ts";
import { filledText, optional, type ReadBy, type Reader, record } from "#shared/readers.ts";

const number: Reader<number> = (value) => {
  const read = typeof value === "string" ? Number(value) : value;
  return Number.isSafeInteger(read) && (read as number) > 0 ? (read as number) : undefined;
};
const cutText =
  (most: number): Reader<string> =>
  (value) =>
    typeof value === "string" && value ? cut(value, most) : undefined;

/** Leads to somebody by their face, with what is known of them already. */
export const readPhotosSearch = record({
  faceClusterId: optional(number),
  faceClusterName: optional(cutText(50)),
  facePhotoCount: optional(number),
  faceHidden: optional((value) => (value === true || value === "true" ? true : undefined)),
  faceCoverFaceId: optional(number),
  faceCoverFileId: optional(number),
  faceCoverFilePath: optional(cutText(1000)),
  /** The page to return to. */
  from: optional(filledText(2048)),
});
export type PhotosSearch = ReadBy<typeof readPhotosSearch>;
