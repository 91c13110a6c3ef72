import { FileType } from "#shared/device-files.ts";
import { getFileTypeConfig } from "#src/components/preview/file-type-icon.tsx";

const TYPE_META = {
  document: { ...getFileTypeConfig(FileType.Document), labelKey: "artifact.document" },
  image: { ...getFileTypeConfig(FileType.Image), labelKey: "artifact.image" },
  video: { ...getFileTypeConfig(FileType.Video), labelKey: "artifact.video" },
  audio: { ...getFileTypeConfig(FileType.Audio), labelKey: "artifact.audio" },
  other: { ...getFileTypeConfig(FileType.Other), labelKey: "artifact.other" },
} as const;

const isKnown = (type: string): type is keyof typeof TYPE_META => Object.hasOwn(TYPE_META, type);

/** How artifacts of a type are shown. */
export const typeMetaOf = (type: string) => TYPE_META[isKnown(type) ? type : "other"];
