import { isPhotoAlbumSource, photoAlbumMediaType } from "#shared/photo-album-source.ts";
import { t } from "#src/i18n/content.ts";
import { getUserSpacePath, type LocalServerClient } from "#src/services/local-server/index.ts";
import { fileTypeToCategory, inferFileType } from "#src/utils/device-files/kinds.ts";
import { dirnameTaskPath, joinDevicePath, pathName } from "#src/utils/device-files/paths.ts";
import { tellUser } from "#src/utils/notices.ts";
import { type UploadSource, uploadDroppedSources } from "./desktop-uploads.ts";
import { notifyFileOpError } from "./file-operations.ts";
import { uploadBrowserFiles } from "./page-uploads.ts";

/** What the user has asked to add. Of "image", whatever it is belongs to the photos. */
export type UploadKind = "image" | "file";

const FOLDERS: Record<string, string> = { image: "Photos", video: "Videos", audio: "Music" };

/** The folder in which the device keeps files of this kind. */
export function uploadTargetDir(root: string, file: { name: string; type?: string }, asked: UploadKind): string {
  const { name, type = "" } = file;
  const kind = photoAlbumMediaType({ name, type }) ?? fileTypeToCategory(inferFileType(name));
  return joinDevicePath(root, FOLDERS[kind] ?? (asked === "image" ? "Photos" : "Documents"));
}

type Incoming = { sources: readonly UploadSource[] } | { files: readonly File[] };

/** So many things have gone to this folder. */
export type Sorted = { dir: string; count: number };

/**
 * Brings files to the folders of their kinds. About names that are taken the user is asked folder by folder. Answers where
 * those went that the photos don't show.
 */
export async function uploadSorted(
  client: LocalServerClient,
  incoming: Incoming,
  asked: UploadKind,
  onUploaded: () => void,
): Promise<Sorted[]> {
  try {
    const root = getUserSpacePath((await client.getNasSpaces()).spaces, { fallback: true }) ?? "/";
    const begin = async <T extends { name: string }>(
      all: readonly T[],
      bring: (dir: string, own: readonly T[]) => Promise<boolean>,
    ): Promise<Sorted[]> => {
      const groups = Map.groupBy(all, (one) =>
        "isDirectory" in one && one.isDirectory ? root : uploadTargetDir(root, one, asked),
      );
      const missing = [...groups.keys()].filter((dir) => dir !== root);
      // Mostly they are there already, and if not, the upload itself tells what is wrong.
      await Promise.all(missing.map((dir) => client.createFolder(dirnameTaskPath(dir), pathName(dir)).catch(() => {})));
      const went = await Promise.all(
        [...groups].map(async ([dir, own]) => ((await bring(dir, own)) ? [{ dir, count: own.length }] : [])),
      );
      const shown = ["image", "video"].map((kind) => joinDevicePath(root, FOLDERS[kind] ?? ""));
      return went.flat().filter(({ dir }) => !shown.includes(dir));
    };
    if ("sources" in incoming)
      return await begin(incoming.sources, (dir, own) =>
        uploadDroppedSources(client, dir, own, onUploaded, { validateMedia: asked === "image" && dir !== root }),
      );
    const files = asked === "image" ? incoming.files.filter(isPhotoAlbumSource) : incoming.files;
    if (files.length < incoming.files.length) tellUser("error", t("content:photoAlbum.upload.notMedia"));
    return await begin(files, async (dir, own) => {
      const hasCome = await uploadBrowserFiles(client, dir, own);
      if (hasCome) onUploaded();
      return hasCome;
    });
  } catch (error) {
    notifyFileOpError(error, t("content:uploadSheet.uploadFailed"));
    return [];
  }
}
