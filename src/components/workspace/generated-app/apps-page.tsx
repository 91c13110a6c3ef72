import { useNavigate, useSearch } from "@tanstack/react-router";
import { CloudOff, LayoutGrid, Plus, SearchX, Trash2 } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { t as translate, useTranslation } from "#src/i18n/apps.ts";
import type { AppDraft } from "#src/services/local-server/domains/app-records.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeApp } from "#src/services/local-server/domains/installed-apps.ts";
import { getCurrentLocalServerClient, useLocalServerClient } from "#src/stores/connection/index.ts";
import { useNasAppDrafts } from "#src/stores/device-apps/drafts.ts";
import { titleOf, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { useNativeApps } from "#src/stores/device-apps/native-apps.ts";
import { setAlbumPinned, setAppPinned, useAppPins } from "#src/stores/device-apps/pinning.ts";
import { isComposing } from "#src/utils/composing.ts";
import { CreationPage } from "./creation/creation-page.tsx";
import {
  type AppAction,
  DraftRow,
  InstalledAppRow,
  PhotosAppRow,
  useAlbumTexts,
  useDraftTitle,
} from "./list/installed-rows.tsx";
import {
  loadAppMoveToTopTimes,
  moveAppToTop,
  moveKeyOf,
  orderGeneratedAppListEntries,
  PHOTOS_KEY,
} from "./list/order.ts";
import { GeneratedAppRecycleBin } from "./list/recycle-bin.tsx";
import { fits } from "./list/search.ts";
import { useAppRuntimeUsage } from "./list/usage.tsx";
import { useAppDialogs } from "./list/use-app-dialogs.tsx";
import { openAppInWindow, openPhotosInWindow } from "./open-in-window.ts";
import { useOpenGeneratedApp, useOpenNativePhotos } from "./rail-apps.ts";

/** The apps of the device, or a new one that is being made. */
export function AppsPage() {
  const { create, agent } = useSearch({ from: "/workspace/apps" });
  if (create === undefined) return <GeneratedAppList />;
  return <CreationPage session={agent === undefined ? undefined : { agentId: agent, id: create }} />;
}

function GeneratedAppList() {
  const { t } = useTranslation(["common", "apps"]);
  const navigate = useNavigate();
  const [query, setQuery] = useState("");
  const create = () => void navigate({ to: "/workspace/apps", search: { create: "new" } });
  return (
    <ModuleFrame>
      <DesktopModuleHeader
        start={<h1 className="text-small font-semibold">{t("apps:title")}</h1>}
        end={
          <div className="flex items-center gap-2">
            <AppListSearch query={query} onQueryChange={setQuery} />
            <Button size="toolbar" data-titlebar-control="" onClick={create}>
              <Plus aria-hidden className="size-4" strokeWidth={1.75} />
              {t("apps:newApp")}
            </Button>
          </div>
        }
      />
      <div className="min-h-0 flex-1 overflow-y-auto px-6">
        <InstalledApps query={query} onCreate={create} />
      </div>
    </ModuleFrame>
  );
}

type AppListSearchProps = { query: string; onQueryChange: (query: string) => void };

function AppListSearch({ query, onQueryChange }: AppListSearchProps) {
  const { t } = useTranslation(["common", "apps"]);
  // Before the page hears of it, which would leave.
  const onKeyDown = (event: KeyboardEvent) => {
    const isOwn = event.key === "Escape" && query !== "" && event.target instanceof HTMLInputElement;
    if (!isOwn || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
    onQueryChange("");
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it hears what its field doesn't use
    <div data-titlebar-control="" className="w-45" onKeyDown={onKeyDown}>
      <SearchField
        value={query}
        onValueChange={onQueryChange}
        placeholder={t("apps:search")}
        ariaLabel={t("apps:searchLabel")}
        clearLabel={t("apps:clearSearch")}
      />
    </div>
  );
}

const grid = "mx-auto grid max-w-(--column) grid-cols-1 gap-x-2 py-4 lg:grid-cols-2";

function InstalledApps({ query, onCreate }: { query: string; onCreate: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  const client = useLocalServerClient();
  const deviceSn = client?.deviceSn ?? "";
  const { apps, status, error, reload } = useNasAppCatalog();
  const native = useNativeApps();
  const { drafts, reload: reloadDrafts, forget } = useNasAppDrafts();
  const pins = useAppPins();
  const album = useAlbumTexts(native?.photos);
  const draftTitle = useDraftTitle();
  const [moved, setMoved] = useState({ deviceSn, times: loadAppMoveToTopTimes(deviceSn) });
  if (moved.deviceSn !== deviceSn) setMoved({ deviceSn, times: loadAppMoveToTopTimes(deviceSn) });
  const [isBinOpen, setBinOpen] = useState(false);
  const reloadAll = async () => {
    await Promise.all([reload(), reloadDrafts()]);
  };
  const [openDialog, dialogs] = useAppDialogs(reloadAll);
  const { onApp, onAlbum } = useAppActions(openDialog, (key) =>
    setMoved({ deviceSn, times: moveAppToTop(deviceSn, key) }),
  );
  const onDraft = useDraftActions(forget);

  const photos = native?.photos?.installed ? native.photos : undefined;
  const live = apps?.filter(({ state }) => state !== "recycled") ?? [];
  const recycled = apps?.filter(({ state }) => state === "recycled") ?? [];
  useAppRuntimeUsage(live.length > 0);
  const pinned = new Set(pins.map(({ name }) => name));

  if (status === "unsupported") {
    return (
      <EmptyState
        className="h-full"
        icon={CloudOff}
        title={t("apps:unsupported")}
        description={t("apps:unsupportedNote")}
      />
    );
  }
  if (status === "error") {
    return (
      <DataUnavailableState className="h-full" availability="failed" message={error} onAction={() => void reload()} />
    );
  }
  if (!apps) return <AppListSkeleton />;

  const entries = orderGeneratedAppListEntries(live, photos, moved.times).filter((entry) =>
    fits(query, entry.kind === "app" ? [titleOf(entry.app), entry.app.description] : [album.name, album.description]),
  );
  const shownDrafts = drafts.filter((draft) => fits(query, [draftTitle(draft)]));
  const hasNothing = !live.length && !photos && !drafts.length;
  return (
    <>
      {hasNothing ? (
        <GeneratedAppEmptyState onCreate={onCreate} />
      ) : entries.length || shownDrafts.length ? (
        <ul className={grid}>
          {entries.map((entry) =>
            entry.kind === "app" ? (
              <InstalledAppRow
                key={moveKeyOf(entry.app)}
                app={entry.app}
                isPinned={pinned.has(entry.app.name)}
                onAction={onApp}
              />
            ) : (
              <PhotosAppRow
                key={PHOTOS_KEY}
                photos={entry.photos}
                manage={native?.manage ?? false}
                onAction={(action) => onAlbum(action, entry.photos)}
              />
            ),
          )}
          {shownDrafts.map((draft) => (
            <DraftRow key={draft.id} draft={draft} {...onDraft} />
          ))}
        </ul>
      ) : (
        <EmptyState className="h-72" icon={SearchX} title={t("apps:nothingFound")} />
      )}
      {recycled.length > 0 && !query.trim() && (
        <div className="mx-auto flex max-w-(--column) px-4 pb-8">
          <Button variant="ghost" size="sm" className="-ml-2.5 text-tertiary" onClick={() => setBinOpen(true)}>
            <Trash2 aria-hidden className="size-4 text-rest" strokeWidth={1.75} />
            {t("apps:bin.open")} <span className="tabular-nums">{recycled.length}</span>
          </Button>
        </div>
      )}
      <Modal open={isBinOpen} onClose={() => setBinOpen(false)} title={t("apps:bin.title")} width="max-w-140">
        <GeneratedAppRecycleBin apps={recycled} reload={reloadAll} />
      </Modal>
      {dialogs}
    </>
  );
}

const GeneratedAppEmptyState = ({ onCreate }: { onCreate: () => void }) => {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <EmptyState
      className="h-full"
      icon={LayoutGrid}
      title={t("apps:empty")}
      description={t("apps:emptyNote")}
      action={
        <Button variant="outline" size="sm" onClick={onCreate}>
          {t("apps:newApp")}
        </Button>
      }
    />
  );
};

const AppListSkeleton = () => (
  <div className={grid}>
    {Array.from({ length: 8 }, (_, at) => (
      <div key={at} className="flex h-20 items-center gap-3.5 px-4">
        <Skeleton className="size-16 rounded-card" />
        <Skeleton className="h-4 w-36" />
      </div>
    ))}
  </div>
);

const noWindow = () => notify.error(translate("apps:page.windowFailed"));

/** What the menus of apps and of the album do. */
function useAppActions(
  openDialog: ReturnType<typeof useAppDialogs>[0],
  toTop: (key: string) => void,
): {
  onApp: (action: AppAction, app: DeviceApp) => void;
  onAlbum: (action: AppAction, photos: NativeApp) => void;
} {
  const open = useOpenGeneratedApp();
  const openPhotos = useOpenNativePhotos();
  const { name: albumName } = useAlbumTexts(useNativeApps()?.photos);
  const pins = useAppPins();
  const onApp = (action: AppAction, app: DeviceApp) => {
    if (action === "open") open(app.name);
    else if (action === "window") {
      const client = getCurrentLocalServerClient();
      void openAppInWindow(client, app, titleOf(app)).then((isOpen) => isOpen || noWindow());
    } else if (action === "top") toTop(moveKeyOf(app));
    else if (action === "pin") void setAppPinned(app, !pins.some(({ name }) => name === app.name));
    else openDialog({ kind: action, app });
  };
  const onAlbum = (action: AppAction, photos: NativeApp) => {
    if (action === "open") openPhotos();
    else if (action === "window")
      void openPhotosInWindow(getCurrentLocalServerClient(), albumName).then((isOpen) => isOpen || noWindow());
    else if (action === "top") toTop(PHOTOS_KEY);
    else if (action === "pin") void setAlbumPinned(!photos.pinned);
    else if (action !== "logs") openDialog({ kind: action, photos });
  };
  return { onApp, onAlbum };
}

/** A draft goes on in the conversation in which it was begun, or in a new one when nobody knows that. */
function useDraftActions(forget: (id: string) => void) {
  const navigate = useNavigate();
  const confirm = useConfirm();
  const title = useDraftTitle();
  return {
    onContinue: ({ session_id, agent_id }: AppDraft) =>
      void navigate({
        to: "/workspace/apps",
        search: session_id && agent_id ? { create: session_id, agent: agent_id } : { create: "new" },
      }),
    onDiscard: async (draft: AppDraft) => {
      const client = getCurrentLocalServerClient();
      const isSure = await confirm({
        title: translate("apps:draft.discardTitle", { name: title(draft) }),
        description: translate("apps:draft.discardNote"),
        confirmLabel: translate("apps:draft.discard"),
        cancelLabel: translate("apps:draft.keep"),
        tone: "destructive",
      });
      // Another device may have another draft under this id.
      if (!isSure || !client || getCurrentLocalServerClient()?.deviceSn !== client.deviceSn) return;
      await client.discardNasAppDraft(draft.id).then(
        () => forget(draft.id),
        (error: unknown) => notify.error(translate("apps:draft.discardFailed"), { cause: error }),
      );
    },
  };
}
