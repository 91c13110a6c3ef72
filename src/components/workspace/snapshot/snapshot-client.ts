import type { NasFileItem } from "#shared/device-files.ts";
import { getFileBytes, getFileContent } from "#src/services/local-server/domains/file-content.ts";
import {
  type SnapshotApi,
  type SnapshotNode,
  snapshotPreviewUrl,
} from "#src/services/local-server/domains/snapshots.ts";
import { type LocalServerClient, withMethods } from "#src/services/local-server/index.ts";

/** What the lists and views of files know a file as. */
export const snapshotEntryToNasFileItem = (node: SnapshotNode): NasFileItem => ({
  filename: node.name,
  path: node.path,
  is_dir: node.isDir,
  size: node.sizeBytes,
  file_type: node.fileType,
  created_at: 0,
  updated_at: node.changedAt,
  mtime: node.changedAt,
});

/** The device as it was: views that are given it read from the snapshot, and never from the folder of today. */
export function snapshotClient(
  client: LocalServerClient,
  api: SnapshotApi,
  snapshotId: string,
  node: SnapshotNode,
): LocalServerClient {
  const addressOf = (path: string) => snapshotPreviewUrl(client, snapshotId, path);
  const then: LocalServerClient = withMethods(client, {
    getViewUrl: addressOf,
    getPlayUrl: addressOf,
    getThumbnailUrl: addressOf,
    getFileContent: (path, options) => getFileContent(then, path, options),
    getFileBytes: (path, options) => getFileBytes(then, path, options),
    getFileDetail: () => Promise.resolve({ ...snapshotEntryToNasFileItem(node) }),
    streamFolderStat: (path, events) =>
      path === node.path
        ? api.streamFolderStat(snapshotId, path, events)
        : Promise.reject(new Error("Snapshot detail path changed")),
  } satisfies Partial<LocalServerClient>);
  return then;
}
