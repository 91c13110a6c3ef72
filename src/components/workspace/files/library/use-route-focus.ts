import { useLocation, useRouter } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { canReadRoot, findRootForPath, isRootPath, type TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { toNasFileItem } from "#src/stores/context-library/file-detail.ts";
import { rootSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { isContextLibraryRoute, useRailLibrary } from "#src/components/workspace/layout/rail/rail-library.ts";
import { dirnameTaskPath, normalizeTaskPath } from "#src/utils/device-files/paths.ts";

type Search = Readonly<Record<string, unknown>>;
export type RouteFocus = { q?: string; path?: string; select?: string };

/** What an address wants to be shown. */
export function resolveRouteFocus(search: Search, hash: string): RouteFocus {
  const inHash = new URLSearchParams(hash.split("?")[1] ?? "");
  const read = (name: string): string | undefined => {
    const value = search[name];
    return (typeof value === "string" && value) || inHash.get(name) || undefined;
  };
  const [q, select] = [read("q"), read("select")];
  const path = read("path") ?? (select && dirnameTaskPath(select));
  return { ...(q && { q }), ...(path && { path }), ...(select && { select }) };
}

type RouteTarget = RouteFocus & { key: string | null };

/** What the library's own address asks for. The key changes each time that it asks. */
export function useRouteTarget(): RouteTarget {
  const { pathname, search, hash, state } = useLocation();
  if (!isContextLibraryRoute(pathname)) return { key: null };
  const focus = resolveRouteFocus(search, hash);
  const { taskFileReveal } = state;
  return { ...focus, key: focus.path === undefined ? null : JSON.stringify([focus, taskFileReveal]) };
}

export type Revealed = { rootKey: string; item: NasFileItem };

type FocusInput = {
  client: LocalServerClient | null;
  roots: readonly TreeRoot[];
  isSettled: boolean;
  ensureFresh: (path: string) => Promise<boolean>;
};

const tree = () => useContextTreeStore.getState();

/**
 * Shows what the address asks for, once for each time that it asks. Answers what it has shown, which others may change, and
 * whether it still looks.
 */
export function useRouteFocus({ key, path, select }: RouteTarget, input: FocusInput) {
  const { client, roots, isSettled, ensureFresh } = input;
  const { navigate } = useRouter();
  const [revealed, setRevealed] = useState<Revealed | null>(null);
  const applied = useRef<string>(null);
  const [settled, setSettled] = useState<string | null>(null);

  useEffect(() => {
    if (key === null || path === undefined) {
      applied.current = null;
      return;
    }
    if (!isSettled || !client || applied.current === key) return;
    const target = select ?? path;
    const root = findRootForPath(roots, target);
    if (!root) {
      // A folder may belong to a root that comes later.
      if (select === undefined) return;
      applied.current = key;
      notify.error(t("error:file.notFound"));
      queueMicrotask(() => setSettled(key));
      return;
    }
    applied.current = key;
    // What is shown stands in the tree, which a search would cover.
    useRailLibrary.setState({ search: 0 });
    if (isRootPath(roots, target)) {
      queueMicrotask(() => setSettled(key));
      tree().revealPath(rootSelection(root));
      return;
    }
    if (!canReadRoot(root, tree().consented)) {
      notify.info(t("content:contextLibrary.external.openToBrowse"));
      queueMicrotask(() => setSettled(key));
      return;
    }
    const { selected, systemView } = tree();
    const isWanted = () => applied.current === key && tree().selected === selected && tree().systemView === systemView;
    const show = async () => {
      if (!(await ensureFresh(target)) || !isWanted()) return;
      const detail = await client.getFileDetail(target);
      if (!isWanted()) return;
      if (normalizeTaskPath(detail.path) !== normalizeTaskPath(target)) {
        notify.error(t("error:file.notFound"));
        return;
      }
      const item = toNasFileItem(detail);
      setRevealed({ rootKey: root.key, item });
      tree().revealPath({ path: item.path, isDir: item.is_dir, rootKey: root.key, item });
    };
    show()
      .catch((cause: unknown) => {
        if (isWanted()) notify.error(humanizeFileError(cause, t("content:fileDetail.loadFailed")), { cause });
      })
      .finally(() => {
        // Another file may be looked for by now.
        if (applied.current !== key) return;
        setSettled(key);
        // Done with. What the user chooses from now on isn't undone by loading the page again.
        void navigate({ to: ".", search: {}, replace: true });
      });
  }, [key, path, select, client, roots, isSettled, ensureFresh, navigate]);

  // The address of the page that follows is none of its business.
  useEffect(() => () => void (applied.current = null), []);

  // Folders are shown in the tree alone.
  return { revealed, setRevealed, isLooking: key !== null && select !== undefined && settled !== key };
}
