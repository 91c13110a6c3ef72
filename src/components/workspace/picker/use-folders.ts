import { useCallback, useRef, useState } from "react";
import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { withoutThose } from "#src/utils/without-those.ts";

const FOLDER_PAGE_SIZE = 200;

export type FolderChildren = {
  folders: readonly NasFileItem[];
  /** Of any kind. Undefined when the folder couldn't be listed. */
  entryCount?: number | undefined;
};

async function readFolders(client: LocalServerClient, path: string): Promise<FolderChildren> {
  const folders = new Map<string, NasFileItem>();
  let received = 0;
  for (let index = 1; ; index++) {
    const page = await client.getFileList(path, { index, size: FOLDER_PAGE_SIZE, types: [FileType.Dir] });
    for (const item of page.content) if (item.is_dir) folders.set(item.path, item);
    received += page.content.length;
    const isFull = page.content.length >= FOLDER_PAGE_SIZE;
    const total = Math.max(0, page.total);
    if (page.content.length === 0 || (total < received ? !isFull : received >= total)) break;
  }
  if (folders.size > 0) return { folders: [...folders.values()], entryCount: folders.size };
  const any = await client.getFileList(path, { index: 1, size: 1 });
  return { folders: [], entryCount: Math.max(any.total, any.content.length) };
}

/** The folders of a device, each read when it is first opened. */
export function useFolders(client: LocalServerClient) {
  const [children, setChildren] = useState<ReadonlyMap<string, FolderChildren>>(new Map());
  const [loading, setLoading] = useState<ReadonlySet<string>>(new Set());
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const known = useRef(children);

  const load = useCallback(
    async (path: string): Promise<FolderChildren> => {
      setLoading((paths) => new Set(paths).add(path));
      const found = await readFolders(client, path).catch((error: unknown) => {
        console.warn(`[folder-picker] "${path}" couldn't be listed:`, error);
        return { folders: [] };
      });
      known.current = new Map(known.current).set(path, found);
      setChildren(known.current);
      setLoading((paths) => withoutThose(paths, [path]));
      return found;
    },
    [client],
  );
  const expand = useCallback((path: string) => setExpanded((paths) => new Set(paths).add(path)), []);
  const toggle = async (path: string) => {
    if (expanded.has(path)) return setExpanded(withoutThose(expanded, [path]));
    const before = known.current.get(path);
    // What couldn't be listed may be there now.
    const { folders, entryCount } = before?.entryCount === undefined ? await load(path) : before;
    if (entryCount === undefined) notify.error(t("content:contextLibrary.tree.loadFailed"), { id: "folder-picker" });
    if (folders.length > 0) expand(path);
  };
  return { children, loading, expanded, load, expand, toggle };
}
