import { useNavigate } from "@tanstack/react-router";
import { LayoutGrid, List } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useMemo, useState } from "react";
import { LocalTaskType, type NasFileItem } from "#shared/device-files.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import type { MenuItem } from "#src/components/ui/menu/items.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { useDeviceBack } from "#src/components/ui/use-device-back.ts";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleSearch } from "#src/components/ui/window/module-search.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useShown } from "#src/hooks/use-is-there.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useNews } from "#src/hooks/use-news.ts";
import { t as translate, useTranslation } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { runFileOpTask } from "#src/services/device-files/file-op-task.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import type { FoundFile } from "#src/services/device-files/search.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { workWith } from "#src/stores/connection/device-work.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { folderChanged, useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { createDefaultFolder, nearestFolder, notifyFileOpError } from "#src/stores/device-files/file-operations.ts";
import { refreshNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { isWithin, pathName, withinAny } from "#src/utils/device-files/paths.ts";
import { itemTags } from "#src/services/local-server/domains/file-tags.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { ContextConnectionPlaceholder, useLibraryClient, useStickyDeviceSn } from "../connection-state.tsx";
import { FileDetailDrawer } from "../details/file-detail-drawer.tsx";
import { MoveTo } from "../operations/move-to.tsx";
import { useContextItemActions } from "../operations/use-item-actions.ts";
import { SnippetHighlight } from "../search/highlight.tsx";
import { HitCount } from "../search/hit-count.tsx";
import { useShownPlace } from "../shown-place.ts";
import { ContextUploadMenu } from "../library/sidebar/add-menu.tsx";
import { useUploadCompletionRefresh } from "../library/sidebar/use-upload-completion-refresh.ts";
import { useUploads } from "../library/sidebar/use-uploads.ts";
import { refuseClosedDisk, useIsOnClosedDisk } from "../use-disks.ts";
import { isContextTreeDrag } from "../operations/drag-data.ts";
import { ejectDisk } from "../operations/eject.ts";
import { useEntryDrag } from "../operations/use-entry-drag.ts";
import { ContextTreeRenameInput } from "../library/tree/rename-input.tsx";
import { OpenedFile } from "../opened-file.tsx";
import { RecycleBinView } from "../recycle/recycle-bin-view.tsx";
import { ArrivingFiles, useIsArriving } from "./arriving.tsx";
import { describeEntry, FileCard, FileRow } from "./entry.tsx";
import { entryMenu } from "./entry-menu.tsx";
import { FileSurface } from "./file-surface.tsx";
import { HubSidebar, PlacesMenu } from "./hub-sidebar.tsx";
import {
  buildSearchRequest,
  type HubPlace,
  LENSES,
  type Look,
  readLook,
  nextSort,
  type SearchScope,
  type SortMode,
  sourceOf,
} from "./places.ts";
import { CutFiles } from "./cut-files.tsx";
import { ClosedDisk, ComingEntries, Disks, Listing } from "./listing.tsx";
import { Breadcrumb, HistoryButtons, partsOf } from "./navigation.tsx";
import { placesOfPasted } from "./pasted.ts";
import { SelectionBar } from "./selection-bar.tsx";
import { FileGridHeader, FileTableHeader } from "./table-header.tsx";
import { PAGE, useFileRows } from "./use-file-rows.ts";
import { useHubPlace } from "./use-hub-place.ts";
import { renamed, useHubSearch } from "./use-hub-search.ts";
import type { Listed } from "./file-selection.ts";
import { useFileSelection } from "./use-selection.ts";
import { useTagActions } from "./use-tag-actions.tsx";

const SnapshotHome = laterComponent(
  async () => (await import("#src/components/workspace/snapshot/snapshot-home.tsx")).SnapshotHomeEmbedded,
);

/** All files of the device: by folder, by kind, by tag, as a list or as pictures. */
export function FilesHub() {
  const deviceSn = useStickyDeviceSn();
  const client = useStandingLocalServerClient();
  // Another device begins with nothing of this one.
  return (
    <ModuleFrame>
      {client ? (
        <Hub key={deviceSn ?? "none"} client={client} deviceSn={deviceSn} />
      ) : (
        <div className="flex flex-1 flex-col">
          <ContextConnectionPlaceholder />
        </div>
      )}
    </ModuleFrame>
  );
}

function Hub({ client, deviceSn }: { client: LocalServerClient; deviceSn: string | null }) {
  const { t } = useTranslation("content");
  const connected = useLibraryClient();
  const { place, isFolder, folder, root, closedDisk, pulled, ...device } = useHubPlace(connected, deviceSn);
  // Lists and searches find the current client by themselves. Given a new one, they would begin anew.
  const [asked] = useState(client);
  const { isSettled, foldersFailure, spaces, roots, userRoot, agentRoot, closedDisks, disks } = device;
  const navigate = useNavigate();
  const confirm = useConfirm();
  const placeKey = JSON.stringify(place);
  // What was looked for belongs to the place as it is in view now, and not to who comes back there later.
  const visit = useMemo(() => ({ placeKey }), [placeKey]);
  const [typed, setTyped] = useState<Typed>(nothingTyped);
  const { query, scope } = typed.visit === visit ? typed : nothingTyped;
  const type = (change: Partial<Typed>) => setTyped({ query, scope, ...change, visit });
  const endSearch = () => setTyped(nothingTyped);
  const go = (to: HubPlace) => {
    endSearch();
    void navigate({ to: "/workspace/files/all", search: defined(to) });
  };

  const [{ sort, isGrid }, setLook] = useState(readLook);
  const look = (change: Partial<Look>) => {
    const next = { sort, isGrid, ...change };
    setLook(next);
    storage.keep(STORAGE_KEYS.filesView, next);
  };
  const [isOfAgents, setOfAgents] = useState(false);
  const [opened, setOpened] = useState<NasFileItem>();
  const [moving, setMoving] = useState<readonly NasFileItem[]>([]);

  const isList = !closedDisk && (place.view === undefined || !["disks", "snapshot", "recycle"].includes(place.view));
  const source = useMemo(
    () =>
      isSettled && isList
        ? sourceOf({
            client: asked,
            place,
            folder: pulled ? undefined : folder,
            userRoot,
            agentRoot,
            closedDisks,
            isOfAgents,
            sort,
          })
        : null,
    [isSettled, isList, pulled, asked, place, folder, userRoot, agentRoot, closedDisks, isOfAgents, sort],
  );
  const rows = useFileRows(source);
  const isArriving = useIsArriving(folder, client.deviceSn);
  const shownTag = useShown(place.tag);
  const tags = useTagActions({ client, onDeleted: ({ id }) => shownTag() === id && go({}) });
  const tagName = tags.catalogue.tags.find(({ id }) => id === place.tag)?.name;
  const within = { scope, place, folder, userRoot, agentRoot, isOfAgents, tagName };
  const search = useHubSearch({ client: asked, query, within: buildSearchRequest(within) });
  const found = search?.items;
  const isGrowing = search?.isDone === false;
  const surfaceKey = JSON.stringify([place, folder, isOfAgents, query.trim() !== ""]);
  const listKey = JSON.stringify([surfaceKey, sort, query.trim(), scope]);
  const list = useMemo((): Listed & { rowAt: (index: number) => FoundFile | undefined } => {
    const known = { name: surfaceKey, order: JSON.stringify(sort), asked: listKey, reload: rows.reload };
    if (found) return { ...known, total: found.length, rowAt: (index) => found[index], isGrowing };
    const isComing = source !== null && rows.total === undefined && rows.failure === undefined;
    return { ...rows, ...known, total: rows.total ?? 0, isComing, folder };
  }, [surfaceKey, listKey, sort, found, isGrowing, source, rows, folder]);
  const isLoading = search
    ? !search.isDone && list.total === 0
    : rows.total === undefined && (source !== null || !isSettled);
  const selection = useFileSelection(list);
  const { reload } = rows;
  const onFolder = useEffectEvent((dir: string) => {
    // A kind or a tag shows files of any folder. What has changed may lie in one that was opened since then.
    if (!isFolder || (folder !== undefined && isWithin(folder, dir))) selection.changed();
  });
  useEffect(() => folderChanged.add((dir) => onFolder(dir)), []);
  const onArrived = (dirs: readonly string[]) => new Set(dirs).forEach(useContextTreeStore.getState().invalidate);
  const onMutated = (dirs: readonly string[], isWhole = true) => {
    // What was left as it was can be tried again. What has gone leaves the selection with its row, but only where all rows
    // are known. Elsewhere it would take a new file of its name with it, so what is left is looked for.
    const isPartlyKnown = search !== undefined || list.total > PAGE;
    if (isWhole) selection.clear();
    else if (isPartlyKnown) selection.keep();
    // Nobody knows which of the hits have gone. Nothing moves below a name that is being typed.
    if (!isWhole && !isNaming()) search?.retry();
    onArrived(dirs);
  };
  const actions = useContextItemActions({
    client,
    ensureFresh: disks.ensureFresh,
    onMutated,
    onRenamed: (before, path) => {
      selection.arrived([path]);
      search?.patch(renamed(before, path));
    },
    onGone: (paths) => {
      const isGone = withinAny(paths);
      search?.patch((item) => (isGone(item.path) ? undefined : item));
    },
  });
  const isNaming = useShown(actions.rename.field !== null);
  const uploads = useUploads({
    client,
    readOnlyFor: actions.readOnlyFor,
    onMutated: onArrived,
    onBegun: () => selection.arrived,
  });
  // Also those that were begun elsewhere, and stood above the list until now.
  useUploadCompletionRefresh(onArrived, deviceSn);
  const drag = useEntryDrag({ deviceSn, actions, uploads });
  const shownPlace = useShownPlace();
  // Other computers and agents work with the files, too. Nothing moves below a name that is being typed.
  useNews(() => void (actions.rename.field || rows.follow()));
  useDeviceBack(reload);

  const canWrite = folder !== undefined && !search && !actions.readOnlyFor(folder);
  const patchTags = (tag: { id: string; name: string }) => (paths: ReadonlySet<string>, has: boolean) => {
    const change = <Item extends NasFileItem>(item: Item): Item => {
      if (!paths.has(item.path)) return item;
      const others = itemTags(item.tags).filter(({ id, name }) => id !== tag.id && name !== tag.name);
      return { ...item, tags: has ? [...others, tag] : others };
    };
    rows.patch(change);
    search?.patch(change);
  };
  const tagMenu = (items: readonly NasFileItem[]): readonly MenuItem[] => {
    // What is chosen still has the tags that it had then.
    const listed = new Map((found ?? rows.loaded()).map((item) => [item.path, item]));
    const now = items.map((item) => listed.get(item.path) ?? item);
    return tags.submenu(now, (paths, has, tag) => patchTags(tag)(paths, has));
  };

  if (useIsOnClosedDisk(opened?.path)) setOpened(undefined);
  const isStillThere = (path: string) =>
    disks.ensureFresh(path).catch((cause: unknown) => {
      notify.error(t("contextLibrary.external.verifyFailed"), { id: "disk-check", cause });
      return false;
    });
  const open = async (item: NasFileItem) => {
    if (refuseClosedDisk(item.path)) return;
    if (!(await isStillThere(item.path))) return;
    if (item.is_dir) go({ path: item.path });
    else setOpened(item);
  };
  const openDisk = async (disk: TreeRoot, path: string) => {
    if (!(await isStillThere(disk.path))) return;
    disks.prepareExternalOpen(disk)?.onVerified();
    go({ path });
  };
  /** Others have renamed, moved or deleted the folder that is shown. */
  const shownFolder = useShown(folder);
  const leaveGone = async () => {
    try {
      const path = folder && (await nearestFolder(client, folder, roots));
      if (shownFolder() === folder) go({ path });
    } catch (cause) {
      notifyFileOpError(cause, t("files.listFailed"));
    }
  };
  const makeFolder = async (dir: string) => {
    const path = await createDefaultFolder(client, dir);
    if (path === null) return;
    selection.arrived([path]);
    onMutated([dir]);
    actions.rename.offer(path, true);
  };

  const paste = async (to: string) => {
    const { total, pages } = rows.store.getState();
    const there = [...pages.values()].flatMap((items) => items.map(({ path }) => path));
    const items = useFileClipboardStore.getState().clipboard?.items ?? [];
    // Elsewhere nobody knows which names are free, and what has long been there mustn't be chosen.
    const places = there.length === total ? placesOfPasted(items, to, there) : [];
    await actions.paste(to);
    selection.arrived(places);
  };

  const compress = async (chosen: readonly NasFileItem[], to: string) => {
    const [first] = chosen;
    const name = chosen.length === 1 && first ? first.filename : t("fileOps.batchName", { count: chosen.length });
    const paths = chosen.map(({ path }) => path);
    await runFileOpTask(
      workWith(client),
      LocalTaskType.Compress,
      paths,
      to,
      { name, type: "archive" },
      { onSettled: () => onArrived([to]) },
    );
  };

  const menuOf = (items: readonly NasFileItem[]) =>
    entryMenu(items, {
      actions,
      folder: canWrite ? folder : undefined,
      tagMenu,
      onCompress: (chosen, to) => void compress(chosen, to),
      onOpen: (item) => void open(item),
      onMoveTo: setMoving,
      onPaste: (to) => void paste(to),
      onUpload: uploads.choose,
      onNewFolder: (dir) => void makeFolder(dir),
      onRefresh: reload,
      onSelectAll: selection.all,
    });

  const nameOf = (item: NasFileItem): ReactNode =>
    actions.rename.field?.path === item.path ? <ContextTreeRenameInput {...actions.rename.field} /> : undefined;
  const keyword = search && query.trim();
  const hasPlaces = search !== undefined || !isFolder;
  const placeOf = ({ path, snippet }: FoundFile): ReactNode =>
    hasPlaces && (
      <>
        {shownPlace(path)}
        {snippet && " · "}
        {snippet && <SnippetHighlight snippet={snippet} keyword={keyword ?? ""} />}
      </>
    );
  const title = pulled
    ? pathName(pulled)
    : place.tag === undefined
      ? t(`hub.${place.view ?? "mine"}`)
      : (tagName ?? t("tags.title"));
  const isLens = LENSES.some((lens) => lens === place.view);
  const canSort = !search && (isFolder || isLens || place.view === "outputs");
  const order = { sort: canSort ? sort : undefined, onSort: (mode: SortMode) => look({ sort: nextSort(sort, mode) }) };
  const failure = pulled ? translate("error:file.notFound") : source ? rows.failure : foldersFailure;
  const shownAs: HubPlace = root?.kind === "external" ? { view: "disks" } : place;
  const lookForFolders = () => refreshNasSpaces(client);

  return (
    <div className="@container/hub relative flex min-h-0 flex-1 flex-col" data-focus-home="[data-file-list]">
      <DesktopModuleHeader
        start={
          <div className="flex min-w-0 items-center gap-3">
            <HistoryButtons />
            <Breadcrumb
              parts={folder !== undefined && root ? partsOf(root, folder) : [{ label: title, path: "" }]}
              onNavigate={(path) => go({ path })}
            />
          </div>
        }
        end={
          <>
            {isList && (
              <ModuleSearch
                value={query}
                placeholder={t("files.search")}
                onValueChange={(text) => (text.trim() ? type({ query: text }) : endSearch())}
              />
            )}
            {isList && (
              <SegmentedControl<"list" | "grid">
                value={isGrid ? "grid" : "list"}
                ariaLabel={t("files.viewMode")}
                options={[
                  { value: "list", label: <List className="size-4" aria-hidden />, ariaLabel: t("files.list") },
                  { value: "grid", label: <LayoutGrid className="size-4" aria-hidden />, ariaLabel: t("files.grid") },
                ]}
                onChange={(next) => look({ isGrid: next === "grid" })}
              />
            )}
            {folder !== undefined && !actions.readOnlyFor(folder) && (
              <ContextUploadMenu
                isMain
                dir={canWrite ? folder : undefined}
                onUpload={uploads.choose}
                onUploadFolder={uploads.chooseFolder}
                onNewFolder={(dir) => void makeFolder(dir)}
              />
            )}
          </>
        }
      />
      <div className="flex min-h-0 flex-1">
        <HubSidebar
          place={shownAs}
          tags={tags.catalogue.tags}
          tagsFailed={tags.catalogue.hasFailed}
          tagActions={tags.actions}
          onReloadTags={tags.reload}
          onPlace={go}
        />
        <div
          className={cn(
            "@container relative flex min-h-0 min-w-0 flex-1 flex-col",
            // Its columns begin at the bar.
            place.view !== "snapshot" && "pt-2",
          )}
        >
          <PlacesMenu place={shownAs} tags={tags.catalogue.tags} onPlace={go} />
          {place.view === "recycle" && (
            <RecycleBinView client={client} variant="hub" spaces={spaces} onRestored={(dirs) => onMutated(dirs)} />
          )}
          {place.view === "snapshot" && <SnapshotHome client={client} onRestored={onMutated} />}
          {place.view === "disks" && foldersFailure !== undefined && (
            <DataUnavailableState
              className="flex-1"
              availability="failed"
              message={foldersFailure}
              onAction={lookForFolders}
            />
          )}
          {place.view === "disks" && foldersFailure === undefined && (
            <Disks
              roots={roots}
              onOpen={(disk) => void openDisk(disk, disk.path)}
              onEject={(disk) => void ejectDisk(disk, { client, disks, confirm })}
            />
          )}
          {closedDisk && folder !== undefined && (
            <ClosedDisk disk={closedDisk} onOpen={() => void openDisk(closedDisk, folder)} />
          )}
          {isList && (
            <>
              <HitCount count={search?.isDone ? list.total : undefined} />
              <CutFiles />
              {(search || isLens) && (
                <div className="flex h-10 shrink-0 items-center px-6">
                  <SegmentedControl<string>
                    value={search ? scope : isOfAgents ? "agent" : "user"}
                    ariaLabel={t("hub.scope")}
                    options={
                      search
                        ? (["current", "mine", "all"] as const).map((value) => ({
                            value,
                            label: t(`hub.scopes.${value}`),
                          }))
                        : (["user", "agent"] as const).map((value) => ({ value, label: t(`hub.scopes.${value}`) }))
                    }
                    onChange={(next) => (search ? type({ scope: next as SearchScope }) : setOfAgents(next === "agent"))}
                  />
                </div>
              )}
              {search?.isCut && list.total > 0 && (
                <p role="status" className="shrink-0 px-6 pb-2 text-footnote text-secondary">
                  {t("contextLibrary.sidebar.search.truncated", { count: list.total })}
                </p>
              )}
              <Listing
                isSearch={search !== undefined}
                failure={search ? (search.hasFailed ? t("contextLibrary.search.failed") : undefined) : failure}
                isPartly={!search && rows.total !== undefined}
                onLeave={!search && isFolder && rows.isGone ? () => void leaveGone() : undefined}
                onRetry={search ? search.retry : source ? rows.reload : lookForFolders}
                isLoading={isLoading}
                empty={
                  list.total > 0 || (isArriving && !search)
                    ? undefined
                    : search
                      ? t("contextLibrary.search.nothing")
                      : t("files.emptyFolder")
                }
                nextStep={
                  canWrite && (
                    <Button variant="outline" size="sm" onClick={() => uploads.choose(folder)}>
                      {t("files.addFiles")}
                    </Button>
                  )
                }
              >
                <FileSurface
                  // In another order it is still the same, and whoever has pressed a column is still there.
                  key={surfaceKey}
                  label={folder === undefined || folder === root?.path ? title : pathName(folder)}
                  total={list.total}
                  rowAt={list.rowAt}
                  isGrid={isGrid}
                  hasPlaces={hasPlaces}
                  selection={selection}
                  onView={search ? noView : rows.want}
                  shown={actions.rename.field ? rows.indexOf(actions.rename.field.path) : selection.shown}
                  onOpen={(item) => void open(item)}
                  menuOf={menuOf}
                  onDragStart={drag.start}
                  dropFolderOf={(item, event) => {
                    const into = item?.is_dir ? item.path : folder;
                    // What lies between the folders lies there already.
                    if (into === undefined || search || (isContextTreeDrag(event.dataTransfer) && !item?.is_dir))
                      return undefined;
                    return drag.canDrop(into, event) ? into : undefined;
                  }}
                  onDrop={drag.drop}
                  describe={(item) => describeEntry(item, hasPlaces ? shownPlace(item.path) : undefined)}
                  renderEntry={(item, state) => {
                    const Entry = isGrid ? FileCard : FileRow;
                    return (
                      <Entry
                        item={item}
                        client={client}
                        tagsOf={tags.tagsOf}
                        name={item && nameOf(item)}
                        keyword={keyword}
                        place={item && placeOf(item)}
                        {...state}
                      />
                    );
                  }}
                  arriving={
                    <>
                      {folder && !search && <ArrivingFiles folder={folder} deviceSn={client.deviceSn} />}
                      {isLoading && <ComingEntries isGrid={isGrid} />}
                    </>
                  }
                  header={isGrid ? <FileGridHeader total={list.total} {...order} /> : <FileTableHeader {...order} />}
                />
              </Listing>
              {selection.selected.size > 0 && (
                <SelectionBar
                  selected={selection.selected}
                  isPartly={selection.isPartly}
                  total={selection.total}
                  hasMore={search?.isCut ?? false}
                  menu={menuOf([...selection.selected.values()])}
                  onClose={selection.clear}
                />
              )}
            </>
          )}
        </div>
      </div>
      <input ref={uploads.field} type="file" multiple hidden onChange={uploads.onChosen} />
      {tags.dialog}
      <FileDetailDrawer item={actions.details} client={client} onClose={actions.closeDetails} />
      <MoveTo client={client} items={moving} actions={actions} onClose={() => setMoving([])} />
      {opened && (
        <OpenedFile
          client={client}
          file={opened}
          among={() => found ?? rows.loaded()}
          onClose={() => setOpened(undefined)}
        />
      )}
    </div>
  );
}

const noView = () => {};
type Typed = { visit?: object; query: string; scope: SearchScope };
const nothingTyped: Typed = { query: "", scope: "current" };
const defined = ({ path, view, tag }: HubPlace) => ({
  ...(path && { path }),
  ...(view && { view }),
  ...(tag && { tag }),
});
