import { lstat, open } from "node:fs/promises";
import { basename, isAbsolute } from "node:path";
import type { UploadRequest } from "#shared/bridge/task-calls.ts";
import {
  type AlbumMediaType,
  INVALID_MEDIA_UPLOAD_ERROR_CODE,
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

const HEADER = 16;
/** How files of these kinds begin, as hexadecimal digits; films and newer pictures name their form after four bytes. */
const named = (...words: string[]) => words.map((word) => Buffer.from(word, "latin1").toString("hex")).join("|");
const BEGINNINGS: Record<AlbumMediaType, RegExp> = {
  image: new RegExp(`^(ffd8ff|89504e47|49492a00|4d4d002a|${named("GIF8", "BM")}|52494646.{8}57454250|.{8}66747970)`),
  video: new RegExp(
    `^(.{8}(${named("ftyp", "moov", "mdat", "wide", "free", "skip", "pnot")})|1a45dfa3|52494646.{8}415649)`,
  ),
};

/** Refuses what only claims to be a picture or film. */
export async function assertMediaUploadSources(files: Sources): Promise<void> {
  for (const { path, name, isDirectory, mediaMimeType = "" } of files) {
    const kind = photoAlbumMediaType({ name, type: mediaMimeType });
    if (isDirectory || !kind) throw invalid();
    await using file = await open(path, "r");
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER), 0, HEADER, 0);
    if (!BEGINNINGS[kind].test(buffer.toString("hex", 0, bytesRead))) throw invalid();
  }
}
