import type { TreeSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { dirnameTaskPath } from "#src/utils/device-files/paths.ts";

const RELOAD_TIMEOUT_MS = 10_000;
const tree = () => useContextTreeStore.getState();

/**
 * Chooses what has just been uploaded, as soon as its folder lists it. Nothing happens when the user has chosen something
 * else meanwhile.
 */
export function revealUploaded(paths: readonly string[], rootKey: string, stillWanted: () => boolean): void {
  const [first] = paths;
  if (first === undefined) return;
  const folder = dirnameTaskPath(first);
  const stale = tree().nodes.get(folder);
  const look = () => {
    const page = tree().nodes.get(folder);
    if (!page?.loadedOnce || page.loading) return;
    const there = new Map(page.items.map((item) => [item.path, item]));
    const found = paths.flatMap((path): TreeSelection[] => {
      const item = there.get(path);
      return item ? [{ path, isDir: item.is_dir, rootKey, item }] : [];
    });
    // What was replaced is listed already, anything else only when the folder was read again.
    if (page.items === stale?.items && found.length < paths.length) return;
    finish();
    if (!found[0] || !stillWanted()) return;
    tree().revealPath(found[0]);
    if (found.length > 1) tree().selectRange(found);
  };
  const end = useContextTreeStore.subscribe(look);
  const timer = setTimeout(() => finish(), RELOAD_TIMEOUT_MS);
  const finish = () => {
    clearTimeout(timer);
    end();
  };
}
