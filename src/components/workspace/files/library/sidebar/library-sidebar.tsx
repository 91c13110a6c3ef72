import { useNavigate } from "@tanstack/react-router";
import { Search } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { canReadRoot, findRootForPath } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { TreeSelection } from "#src/stores/context-library/selection.ts";
import type { SystemView } from "#src/stores/context-library/state.ts";
import { folderChanged, useContextTreeStore } from "#src/stores/context-library/store.ts";
import { createDefaultFolder, isTaken } from "#src/stores/device-files/file-operations.ts";
import { dirnameTaskPath, isWithin, pathName } from "#src/utils/device-files/paths.ts";
import { searchLibrary, useRailLibrary } from "#src/components/workspace/layout/rail/rail-library.ts";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { ContextConnectionBanner, useContextConnectionStatus } from "../../connection-state.tsx";
import { useTreeRows } from "../library-rows.ts";
import { SidebarSearch } from "../../search/sidebar-search.tsx";
import { ContextTree, type ContextTreeProps, type Intent } from "../tree/context-tree.tsx";
import { FileDetailDrawer } from "../../details/file-detail-drawer.tsx";
import { useFootprintsGuide, useSourceBadges } from "../../import/footprints/tree-badges.tsx";
import { groupOfRow, itemOf, topLevel } from "../../operations/group.ts";
import { useEntryDrag } from "../../operations/use-entry-drag.ts";
import { useContextItemActions } from "../../operations/use-item-actions.ts";
import { folderItem, type NodeRow, rangeSelection, type PinnedFolder, selectionOfRow } from "../tree/rows.ts";
import { revealUploaded } from "../reveal-uploaded.ts";
import type { useLibrary } from "../use-library.ts";
import { ContextUploadMenu } from "./add-menu.tsx";
import { ejectDisk } from "../../operations/eject.ts";
import { rowMenuItems } from "./row-menu.tsx";
import { SelectionBar } from "./selection-bar.tsx";
import { useContextMultiSelect } from "./use-multi-select.ts";
import { useUploadCompletionRefresh } from "./use-upload-completion-refresh.ts";
import { MoveTo } from "../../operations/move-to.tsx";
import { useUploads } from "./use-uploads.ts";

type LibrarySidebarProps = {
  client: LocalServerClient | null;
  deviceSn: string | null;
  library: ReturnType<typeof useLibrary>;
  railOnly: boolean;
  /** The rail's own button begins its search. */
  isInRail: boolean;
  onLookInside: (keyword: string) => void;
  onAddToChat: (items: readonly NasFileItem[]) => void;
  /** A file or a folder was chosen. */
  onChosen: () => void;
  /** Something was chosen that is shown beside the tree. */
  onOpened: () => void;
};

const closeSearch = () => useRailLibrary.setState({ search: 0 });
const tree = () => useContextTreeStore.getState();

export function LibrarySidebar({
  client,
  deviceSn,
  library,
  railOnly,
  isInRail,
  onLookInside,
  onAddToChat,
  onChosen,
  onOpened,
}: LibrarySidebarProps) {
  const { t } = useTranslation("content");
  const status = useContextConnectionStatus();
  const confirm = useConfirm();
  const navigate = useNavigate();
  const { disks, sections, revealed, setRevealed, roots } = library;
  const search = useRailLibrary((state) => state.search);
  const [pinned, setPinned] = useState<PinnedFolder | null>(null);
  /** A folder that was opened last, while the file that is read stayed chosen. */
  const [standing, setStanding] = useState<{ path: string; since: TreeSelection | null }>();
  const [moving, setMoving] = useState<readonly NasFileItem[]>([]);
  const rows = useTreeRows({ sections, revealed, pinnedNewFolder: pinned, guide: useFootprintsGuide() });
  const badgeOf = useSourceBadges(deviceSn);
  const state = useContextTreeStore();
  const onMutated = (dirs: readonly string[]) => {
    new Set(dirs).forEach(tree().invalidate);
    const shown = tree().selected?.path;
    // The file that is shown may be another now, or gone.
    if (shown !== undefined && dirs.some((dir) => isWithin(shown, dir))) library.file.retry();
  };
  const actions = useContextItemActions({
    client,
    ensureFresh: disks.ensureFresh,
    onMutated,
    // What has just been made, or was asked for, stays where it is when it gets its name.
    onRenamed: (path, next) => {
      const filename = pathName(next);
      setStanding((now) => (now?.path === path ? { ...now, path: next } : now));
      setPinned((now) => (now?.item.path === path ? { ...now, item: folderItem(next, filename) } : now));
      setRevealed((now) => (now?.item.path === path ? { ...now, item: { ...now.item, path: next, filename } } : now));
    },
  });
  const uploads = useUploads({
    client,
    readOnlyFor: actions.readOnlyFor,
    onMutated,
    onBegun: (dir) => {
      const { selected, systemView } = tree();
      const stillWanted = () => tree().selected === selected && tree().systemView === systemView && !tree().checkboxes;
      return (paths) => revealUploaded(paths, findRootForPath(tree().roots, dir)?.key ?? "", stillWanted);
    },
  });
  useUploadCompletionRefresh(onMutated, deviceSn);
  const entryDrag = useEntryDrag({ deviceSn, actions, uploads });
  const drag: ContextTreeProps["drag"] = {
    start: (row, event) => entryDrag.start(groupOfRow(row), event),
    targetOf: (row, event) => {
      const folder = row.isDir ? row.path : dirnameTaskPath(row.path);
      return entryDrag.canDrop(folder, event) ? folder : undefined;
    },
    drop: entryDrag.drop,
  };
  const choice = useContextMultiSelect(rows);

  // Of a long folder only the beginning is listed, which doesn't tell whether what else is shown of it has gone.
  const onFolder = useEffectEvent(async (dir: string) => {
    const hasGone = async ({ path }: NasFileItem) => client && !(await isTaken(client, path).catch(() => true));
    if (pinned?.parent === dir && (await hasGone(pinned.item))) setPinned((now) => (now === pinned ? null : now));
    if (revealed && isWithin(revealed.item.path, dir) && (await hasGone(revealed.item)))
      setRevealed((now) => (now === revealed ? null : now));
  });
  useEffect(() => folderChanged.add((dir) => void onFolder(dir)), []);

  const makeFolder = async (dir: string) => {
    if (!client || actions.readOnlyFor(dir)) return;
    const path = await createDefaultFolder(client, dir);
    const root = path === null ? undefined : findRootForPath(tree().roots, path);
    if (path === null || !root) return;
    const before = tree().nodes.get(dir);
    setPinned({ parent: dir, rootKey: root.key, item: folderItem(path, pathName(path)), before });
    tree().expand(dir);
    onMutated([dir]);
    actions.rename.offer(path, true);
  };

  const onSelectNode = (row: NodeRow, intent: Intent) => {
    setStanding({ path: row.isDir ? row.path : dirnameTaskPath(row.path), since: tree().selected });
    const open = row.isRoot ? disks.prepareExternalOpen(row.root) : undefined;
    const selection = selectionOfRow(row);
    if (intent === "toggle" && !row.isRoot && !row.fixed) return tree().toggleSelect(selection);
    if (intent === "range" && !row.isRoot && !row.fixed)
      return tree().selectRange(rangeSelection(rows, tree().selected, row));
    const isSystem = row.isRoot && row.root.kind === "local-context";
    if (!isSystem) onChosen();
    if (!row.isDir) {
      tree().select(selection);
      return onOpened();
    }
    if (isSystem && !railOnly) {
      tree().openSystemView("agent-sync");
      tree().toggleExpand(row.path, open);
      return onOpened();
    }
    const { selected, selection: group } = tree();
    const staysWithFile = selected !== null && !selected.isDir && group.size <= 1 && !row.isRoot;
    // The file that is being read stays, while its reader looks around.
    if (railOnly || staysWithFile) tree().toggleExpand(row.path, open);
    else tree().selectAndToggle(selection, open);
  };
  const loadMore = (path: string) => {
    const page = tree().nodes.get(path);
    if (page && !page.loading && page.error === null) tree().fetchPage(path, page.nextIndex);
  };
  const retry = (path: string) => {
    const { nodes, roots, consented } = tree();
    const root = findRootForPath(roots, path);
    if (!root) return;
    if (canReadRoot(root, consented)) tree().fetchPage(path, nodes.get(path)?.nextIndex ?? 1);
    else tree().expand(path, disks.prepareExternalOpen(root));
  };
  const openSystemView = (view: SystemView) => {
    // Its page stands in the library alone.
    if (view === "agent-sync" && railOnly) void navigate({ to: "/workspace/files" });
    tree().openSystemView(view);
    onOpened();
  };
  const menuOf = (row: NodeRow) =>
    rowMenuItems(row, {
      actions,
      onNewFolder: (dir) => void makeFolder(dir),
      onUpload: uploads.choose,
      onUploadFolder: uploads.chooseFolder,
      onAddToChat,
      onMoveTo: (one) => setMoving(groupOfRow(one)),
      onFootprints: () => openSystemView("agent-sync"),
      onEject: ({ root }) => void (client && ejectDisk(root, { client, disks, confirm })),
    });
  const { selected } = state;
  const chosenPlace = selected ? (selected.isDir ? selected.path : dirnameTaskPath(selected.path)) : undefined;
  const isListed = rows.some((row) => row.kind === "node" && row.path === standing?.path);
  const place = isListed && standing?.since === selected ? standing.path : chosenPlace;
  const mine = roots.find(({ kind }) => kind === "user")?.path;
  // Where one stands, else at what is marked, or nowhere: a new folder that turns up elsewhere is lost to who has made it.
  const addTo =
    place === undefined ? mine : [place, chosenPlace].find((one) => one !== undefined && !actions.readOnlyFor(one));
  const chosenItems = () => topLevel(choice.selectedItems).map(itemOf);

  return (
    <>
      {search > 0 && (
        <SidebarSearch
          client={client}
          roots={roots}
          asked={search}
          isChosen={({ path }) => selected?.path === path}
          onOpen={({ item, root }) => {
            setRevealed({ rootKey: root.key, item });
            tree().revealPath({ path: item.path, isDir: item.is_dir, rootKey: root.key, item });
            if (item.is_dir) closeSearch();
            else onOpened();
          }}
          onLookInside={onLookInside}
          onClose={closeSearch}
        />
      )}
      {/* It keeps its place meanwhile. */}
      <div className={search > 0 ? "hidden" : "contents"}>
        <div className="flex h-8 shrink-0 items-center pl-3 text-caption font-medium text-tertiary">
          <span className="min-w-0 flex-1 truncate">{deviceNameOf(deviceSn)}</span>
          {!isInRail && (
            <IconButton label={t("contextLibrary.sidebar.search.open")} onClick={searchLibrary}>
              <Search className="size-4" strokeWidth={1.75} aria-hidden />
            </IconButton>
          )}
          <ContextUploadMenu
            dir={client ? addTo : undefined}
            onUpload={uploads.choose}
            onUploadFolder={uploads.chooseFolder}
            onNewFolder={(dir) => void makeFolder(dir)}
          />
        </div>
        <ContextConnectionBanner status={status} />
        {choice.enabled && (
          <SelectionBar
            count={choice.selectedItems.length}
            allChecked={choice.allChecked}
            access={actions.accessTo(chosenItems())}
            items={chosenItems}
            onToggleAll={choice.toggleAll}
            onDownload={actions.download}
            onCopy={actions.copy}
            onMove={setMoving}
            onDelete={actions.requestDelete}
            onDone={choice.stop}
          />
        )}
        <ContextTree
          rows={rows}
          label={t("contextLibrary.heading")}
          client={client}
          selected={state.selected}
          selection={state.selection}
          systemView={state.systemView}
          isChoosing={state.checking}
          selectionMode={state.checkboxes}
          onSelectNode={onSelectNode}
          onToggleNode={(row) => tree().toggleExpand(row.path, disks.prepareExternalOpen(row.root))}
          onCheckNode={(row) => tree().setChecked(selectionOfRow(row))}
          onEnsureLoaded={tree().ensureLoaded}
          onLoadMore={loadMore}
          onRetry={retry}
          onOpenSystemView={openSystemView}
          menuOf={menuOf}
          badgeOf={badgeOf}
          rename={actions.rename.field}
          drag={drag}
        />
      </div>
      <input ref={uploads.field} type="file" multiple hidden onChange={uploads.onChosen} />
      <FileDetailDrawer item={actions.details} client={client} onClose={actions.closeDetails} />
      <MoveTo client={client} items={moving} actions={actions} onClose={() => setMoving([])} />
    </>
  );
}
