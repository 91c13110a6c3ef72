import { lstat, open } from "node:fs/promises";
import { basename, isAbsolute } from "node:path";
import type { UploadRequest } from "#shared/bridge/task-calls.ts";
import {
  beginsLike,
  INVALID_MEDIA_UPLOAD_ERROR_CODE,
  MEDIA_HEADER,
  photoAlbumMediaType,
} from "#shared/photo-album-source.ts";

type Sources = UploadRequest["files"];

const invalid = () => new Error(INVALID_MEDIA_UPLOAD_ERROR_CODE);

/** Only whole files, each of the album's kind. */
export async function assertAlbumUploadSources(files: Sources, mediaType: string): Promise<void> {
  if (!files.length) throw invalid();
  for (const { path, name, isDirectory, mediaMimeType = "" } of files) {
    const isFitting = photoAlbumMediaType({ name, type: mediaMimeType }) === mediaType;
    if (isDirectory || !isAbsolute(path) || basename(path) !== name || !isFitting) throw invalid();
    if (!(await lstat(path)).isFile()) throw invalid();
  }
}

/** Refuses what only claims to be a picture or film. */
export async function assertMediaUploadSources(files: Sources): Promise<void> {
  for (const { path, name, isDirectory, mediaMimeType = "" } of files) {
    const kind = photoAlbumMediaType({ name, type: mediaMimeType });
    if (isDirectory || !kind) throw invalid();
    await using file = await open(path, "r");
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MEDIA_HEADER), 0, MEDIA_HEADER, 0);
    if (!beginsLike(kind, buffer.subarray(0, bytesRead))) throw invalid();
  }
}
