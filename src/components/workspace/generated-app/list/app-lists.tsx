import { CloudOff, LayoutGrid, SearchX, Trash2 } from "lucide-react";
import { useId, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { SoftwareButton } from "#src/components/profile/settings/software-button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { useSteady, useSteadyAction } from "#src/hooks/use-steady.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { useAppStoreSubmissions } from "#src/stores/app-store/submissions.ts";
import { useDeviceInUse } from "#src/stores/connection/index.ts";
import { useNasAppDrafts } from "#src/stores/device-apps/drafts.ts";
import { useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { useNativeApps } from "#src/stores/device-apps/native-apps.ts";
import { useAppPins } from "#src/stores/device-apps/pinning.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { RecommendedApps, RecommendedAppsSkeleton } from "../store/carousel.tsx";
import { RecommendedPhotosInstallRow, StoreRow } from "../store/store-rows.tsx";
import { useRecommendedApps } from "../store/use-store.ts";
import { myPublishedAssets } from "../submit/status.ts";
import { useSubmissionDialogs } from "../submit/use-submissions.tsx";
import {
  type AppAction,
  DraftRow,
  InstalledAppRow,
  PhotosAppRow,
  useAlbumTexts,
  useDraftTitle,
} from "./installed-rows.tsx";
import { loadAppMoveToTopTimes, moveAppToTop, moveKeyOf, orderGeneratedAppListEntries, PHOTOS_KEY } from "./order.ts";
import {
  type AppListRow,
  appListRowSearchTexts,
  recommendedAppListGroups,
  recommendedAppListRows,
} from "./recommended-rows.ts";
import { GeneratedAppRecycleBin } from "./recycle-bin.tsx";
import { useAppRuntimeUsage } from "./usage.tsx";
import { useAppActions, useDraftActions } from "./use-app-actions.ts";
import { useAppDialogs } from "./use-app-dialogs.tsx";

const column = "mx-auto max-w-(--column)";
/** Two beside each other where their names have room. */
const grid = "grid grid-cols-[repeat(auto-fit,minmax(min(100%,330px),1fr))] gap-x-2";

type AppListsProps = { query: string; onCreate: () => void };

/** What the store recommends, all that it has, and what is on the device. */
export function AppLists({ query, onCreate }: AppListsProps) {
  const { t } = useTranslation(["common", "apps"]);
  const deviceSn = useDeviceInUse() ?? "";
  const { apps, status, error, reload } = useNasAppCatalog();
  const native = useNativeApps();
  const { drafts, reload: reloadDrafts, forget } = useNasAppDrafts();
  const pinned = new Set(useAppPins().map(({ name }) => name));
  const store = useRecommendedApps();
  const submissions = useAppStoreSubmissions();
  const isUpgrading = useDeviceOtaStore((ota) => ota.isUpgrading(deviceSn));
  const hintId = useId();
  const album = useAlbumTexts(native?.photos);
  const draftTitle = useDraftTitle();
  const [tab, setTab] = useState("installed");
  const [moved, setMoved] = useState({ deviceSn, times: loadAppMoveToTopTimes(deviceSn) });
  if (moved.deviceSn !== deviceSn) setMoved({ deviceSn, times: loadAppMoveToTopTimes(deviceSn) });
  const [isBinOpen, setBinOpen] = useState(false);
  const reloadAll = async () => {
    await Promise.all([reload(), reloadDrafts()]);
  };
  const [openDialog, dialogs] = useAppDialogs(submissions, reloadAll);
  const [openSubmission, submissionDialogs] = useSubmissionDialogs();
  const toTop = (key: string) => setMoved({ deviceSn, times: moveAppToTop(deviceSn, key) });
  const { onApp, onAlbum } = useAppActions(openDialog, toTop);
  const steady = useSteady();
  const onCard = useSteadyAction(store.onAction);
  const onInstalled = useSteadyAction(onApp);
  const onSubmission = useSteadyAction(openSubmission);
  const onDraft = useDraftActions(forget);
  const photos = native?.photos?.installed ? native.photos : undefined;
  const onPhotos = useSteadyAction((action: AppAction) => photos && onAlbum(action, photos));
  const live = apps?.filter(({ state }) => state !== "recycled") ?? [];
  useAppRuntimeUsage(live.length > 0);

  if (status === "unsupported") {
    return (
      <EmptyState
        className="h-full"
        icon={CloudOff}
        title={t("apps:unsupported")}
        action={<SoftwareButton deviceSn={deviceSn} />}
      />
    );
  }
  if (status === "error") {
    return <DataUnavailableState className="h-full" availability="failed" message={error} onAction={reload} />;
  }

  const items = store.items.map((item) => steady(`card ${item.key}`, item));
  const community = store.community.map((item) => steady(`card ${item.key}`, item));
  const cards = [...items, ...community].filter((item) => item.kind === "qapp");
  const bySlug = new Map(cards.flatMap((card) => (card.installedSlug ? [[card.installedSlug, card] as const] : [])));
  const submissionOf = new Map(submissions?.items.map((item) => [item.app, item]));
  const mine = new Set(myPublishedAssets(submissions).values());
  const shared = steady("shared", { hintId, blocked: isUpgrading, onAction: onCard });

  const appRow = (app: DeviceApp, hasStoreAction = false) => (
    <InstalledAppRow
      key={moveKeyOf(app)}
      app={steady(`app ${moveKeyOf(app)}`, app)}
      isPinned={pinned.has(app.name)}
      inStore={steady(`store ${moveKeyOf(app)}`, {
        submission: submissionOf.get(app.name),
        card: bySlug.get(app.name),
        isMine: mine.has(app.name),
      })}
      onAction={onInstalled}
      onStore={onSubmission}
      storeActions={hasStoreAction ? shared : undefined}
    />
  );
  const rowOf = (row: AppListRow) => {
    if (row.kind === "app") return appRow(row.app, row.card !== undefined);
    if (row.kind === "store") return <StoreRow key={row.item.key} item={row.item} {...shared} />;
    if (row.kind === "photos-install")
      return <RecommendedPhotosInstallRow key={PHOTOS_KEY} item={row.item} {...shared} />;
    return (
      <PhotosAppRow
        key={PHOTOS_KEY}
        photos={steady("photos", row.photos)}
        manage={native?.manage ?? false}
        onAction={onPhotos}
      />
    );
  };

  const installed: AppListRow[] = orderGeneratedAppListEntries(live, photos, moved.times);
  const labels = { photosName: album.name, photosDescription: album.description };
  const fits = searchFor(query);
  const isFound = (row: AppListRow) => fits(...appListRowSearchTexts(row, labels));
  const groups = recommendedAppListGroups(items, installed);
  const sections = [
    [t("apps:store.hot"), groups.hot],
    [t("apps:store.work"), groups.workEfficiency],
    [t("apps:store.community"), recommendedAppListRows(community, installed, true)],
  ] as const;
  const isSearching = query.trim() !== "";
  const hasStore = store.hasSources;
  const isAll = tab === "all" && hasStore;
  const hasNothing = !live.length && !photos && !drafts.length;
  const recycled = apps?.filter(({ state }) => state === "recycled") ?? [];

  const foundInstalled = installed.filter(isFound);
  const shownDrafts = drafts.filter((draft) => fits(draftTitle(draft)));
  const found = sections.map(([title, rows]) => [title, rows.filter(isFound)] as const);
  const isInstalledFound = foundInstalled.length + shownDrafts.length > 0;
  const isStoreFound = hasStore && found.some(([, rows]) => rows.length > 0);

  const installedList = () => {
    if (!apps) return <AppListSkeleton />;
    if (hasNothing && !(isSearching && isStoreFound)) return <GeneratedAppEmptyState onCreate={onCreate} />;
    if (!isInstalledFound)
      return <NothingFound otherTab={isStoreFound && t("apps:store.all")} onLookThere={() => setTab("all")} />;
    return (
      <ul className={grid}>
        {foundInstalled.map((row) => {
          const card = row.kind === "app" ? bySlug.get(row.app.name) : undefined;
          return row.kind === "app" && card?.update ? appRow(row.app, true) : rowOf(row);
        })}
        {shownDrafts.map((draft) => (
          <DraftRow key={draft.id} draft={draft} {...onDraft} />
        ))}
      </ul>
    );
  };
  const allLists = () => {
    if (!isStoreFound)
      return (
        <NothingFound
          otherTab={isInstalledFound && t("apps:store.installed")}
          onLookThere={() => setTab("installed")}
        />
      );
    return found.map(
      ([title, rows]) =>
        rows.length > 0 && (
          <section key={title} className="mb-4">
            <h2 className="px-4 pt-2 pb-1 text-footnote font-medium text-tertiary">{title}</h2>
            <ul className={grid}>{rows.map(rowOf)}</ul>
          </section>
        ),
    );
  };

  return (
    <div className={`${column} pt-4 pb-8`} data-focus-home="li button">
      {isUpgrading && (
        <p id={hintId} className="mb-3 px-4 text-footnote text-warning">
          {t("apps:store.upgrading")}
        </p>
      )}
      {!isSearching &&
        (hasStore ? (
          <RecommendedApps items={items} photosName={album.name} {...shared} />
        ) : (
          !store.settled && <RecommendedAppsSkeleton />
        ))}
      {(hasStore || !store.settled) && (
        <Tabs
          className="mx-4 mt-3 mb-2"
          ariaLabel={t("apps:store.tabs")}
          value={isAll ? "all" : "installed"}
          onChange={setTab}
          items={[
            { id: "all", label: t("apps:store.all"), disabled: !hasStore },
            {
              id: "installed",
              label: (
                <span className="tabular-nums">
                  {t("apps:store.installed")} {apps && installed.length}
                </span>
              ),
            },
          ]}
        />
      )}
      {isAll ? allLists() : installedList()}
      {recycled.length > 0 && !isSearching && !isAll && (
        <Button variant="ghost" size="sm" className="mt-3 ml-1.5 text-tertiary" onClick={() => setBinOpen(true)}>
          <Trash2 aria-hidden className="size-4 text-rest" strokeWidth={1.75} />
          {t("apps:bin.open")} <span className="tabular-nums">{recycled.length}</span>
        </Button>
      )}
      <Modal
        open={isBinOpen}
        onClose={() => setBinOpen(false)}
        title={t("apps:bin.title")}
        width="max-w-140"
        bodyClassName="pt-3"
      >
        <GeneratedAppRecycleBin apps={recycled} reload={reloadAll} />
      </Modal>
      {dialogs}
      {submissionDialogs}
    </div>
  );
}

/** `otherTab` has what this one hasn't. */
function NothingFound({ otherTab, onLookThere }: { otherTab: string | false; onLookThere: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  if (!otherTab) return <EmptyState className="h-72" icon={SearchX} title={t("apps:nothingFound")} />;
  return (
    <EmptyState
      className="h-72"
      icon={SearchX}
      title={t("apps:nothingHere")}
      action={
        <Button variant="outline" size="sm" onClick={onLookThere}>
          {t("apps:lookIn", { tab: otherTab })}
        </Button>
      }
    />
  );
}

function GeneratedAppEmptyState({ onCreate }: { onCreate: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <EmptyState
      className="h-72"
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
}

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
