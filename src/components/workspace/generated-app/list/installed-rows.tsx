import {
  AppWindow,
  ArrowUpToLine,
  Check,
  CircleAlert,
  CircleX,
  Clock,
  LayoutGrid,
  type LucideIcon,
  Pencil,
  Pin,
  PinOff,
  ScrollText,
  ShieldCheck,
  Store,
  Trash2,
  TriangleAlert,
  Undo2,
  Upload,
} from "lucide-react";
import { memo } from "react";
import type { MenuItem } from "#src/components/ui/dropdown.tsx";
import { Tag } from "#src/components/ui/tag.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { AppDraft } from "#src/services/local-server/domains/app-records.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeApp } from "#src/services/local-server/domains/installed-apps.ts";
import type { AppStoreSubmissionItem } from "#src/services/local-server/domains/store-submission-records.ts";
import { isCommunityStoreQapp } from "#src/services/app-store/catalogue.ts";
import type { StoreCard } from "#src/stores/app-store/sources.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { useAppPlatformPendingCounts } from "#src/stores/device-apps/platform-counts.ts";
import { desktop } from "#src/utils/desktop.ts";
import { StoreAction, type StoreRowActions } from "../store/store-action.tsx";
import type { AuthorAction } from "../submit/author-dialog.tsx";
import {
  appStoreCanWithdraw,
  appStoreSubmitBadge,
  type AppStoreBadge,
  statusMenuActions,
  type StoreMenuAction,
} from "../submit/status.ts";
import { wakePhaseOf } from "../use-wake-gate.ts";
import { deriveAppImportStatus } from "./import-status.ts";
import { GeneratedAppRow } from "./row.tsx";
import { GeneratedAppDraftBadge, GeneratedAppTile, PhotosAppGlyph } from "./tile.tsx";
import { AppUsageMeta } from "./usage.tsx";

export type AppAction = "open" | "window" | "top" | "pin" | "edit" | "grants" | "logs" | "delete";
const ALL: readonly AppAction[] = ["open", "window", "top", "pin", "edit", "grants", "logs", "delete"];
const OF_APPS: ReadonlySet<AppAction> = new Set(["grants", "logs"]);

const appIcons = {
  open: <LayoutGrid />,
  window: <AppWindow />,
  top: <ArrowUpToLine />,
  pin: <Pin />,
  unpin: <PinOff />,
  edit: <Pencil />,
  grants: <ShieldCheck />,
  logs: <ScrollText />,
  delete: <Trash2 />,
};

/** What can be done with an app of the list. */
function useAppMenu(
  actions: readonly AppAction[],
  isPinned: boolean,
  onAction: (action: AppAction) => void,
): MenuItem[] {
  const { t } = useTranslation(["common", "apps"]);
  return actions
    .filter((action) => action !== "window" || desktop())
    .map((action) => ({
      key: action,
      label: t(`apps:menu.${action === "pin" && isPinned ? "unpin" : action}`),
      icon: appIcons[action === "pin" && isPinned ? "unpin" : action],
      danger: action === "delete",
      onClick: () => onAction(action),
    }));
}

const STATES = {
  stopped: "apps:state.stopped",
  crashed: "apps:state.crashed",
  broken: "apps:state.broken",
  pending: "apps:state.generating",
  updating: "apps:state.updating",
} as const;

const Trouble = ({ children }: { children: string }) => (
  <span className="flex min-w-0 items-center gap-1 text-error">
    <TriangleAlert aria-hidden className="size-3 shrink-0" strokeWidth={1.75} />
    <span className="truncate">{children}</span>
  </span>
);

/** What the store has to do with an app of the device. */
export type AppInStore = {
  submission: AppStoreSubmissionItem | undefined;
  /** It came from there. */
  card: StoreCard | undefined;
  /** The user has published it from here. */
  isMine: boolean;
};
export type AppStoreAction = StoreMenuAction | AuthorAction;

type InstalledAppRowProps = {
  app: DeviceApp;
  isPinned: boolean;
  inStore: AppInStore;
  onAction: (action: AppAction, app: DeviceApp) => void;
  onStore: (action: AppStoreAction, app: DeviceApp, inStore: AppInStore) => void;
  /** With these its row has the store's button, too. */
  storeActions?: StoreRowActions | undefined;
};

/** An app that came from the store doesn't go back there. */
function useStoreMenu({ submission, card, isMine }: AppInStore, onStore: (action: AppStoreAction) => void): MenuItem[] {
  const { t } = useTranslation(["common", "apps"]);
  if (card) return [];
  const actions: AppStoreAction[] = [
    ...statusMenuActions(submission),
    ...(submission && appStoreCanWithdraw(submission) ? (["withdraw"] as const) : []),
    ...(isMine ? (["unlist"] as const) : []),
  ];
  return [
    { type: "divider", key: "store" },
    ...actions.map((action) => ({
      key: `store-${action}`,
      label: t(`apps:storeSubmit.menu.${action}`),
      icon: action === "withdraw" || action === "unlist" ? <Undo2 /> : <Store />,
      danger: action === "withdraw" || action === "unlist",
      onClick: () => onStore(action),
    })),
  ];
}

const BADGES: Record<AppStoreBadge, { color?: "success" | "warning" | "error" | "info"; icon: LucideIcon }> = {
  submitting: { color: "info", icon: Upload },
  submit_failed: { color: "error", icon: CircleAlert },
  reviewing: { icon: Clock },
  published: { color: "success", icon: Check },
  rejected: { color: "error", icon: CircleX },
  taken_down: { color: "warning", icon: TriangleAlert },
  cancelled: { icon: Undo2 },
};

export function AppStoreStatusBadge({ badge }: { badge: AppStoreBadge }) {
  const { t } = useTranslation(["common", "apps"]);
  const { color = "default", icon: Icon } = BADGES[badge];
  return (
    <Tag color={color} icon={<Icon strokeWidth={1.75} />}>
      {t(`apps:storeSubmit.badge.${badge}`)}
    </Tag>
  );
}

/** An app of the device. */
export const InstalledAppRow = memo(function InstalledAppRow({
  app,
  isPinned,
  inStore,
  onAction,
  onStore,
  storeActions,
}: InstalledAppRowProps) {
  const { t } = useTranslation(["common", "apps"]);
  const name = titleOf(app);
  const phase = wakePhaseOf(app);
  const own = ALL.filter((action) => action !== "grants" || app.platform_actions);
  const actions = useAppMenu(own, isPinned, (action) => onAction(action, app));
  const menu: MenuItem[] = [
    ...actions.slice(0, -1),
    ...useStoreMenu(inStore, (action) => onStore(action, app, inStore)),
    { type: "divider", key: "end" },
    ...actions.slice(-1),
  ];
  const badge = appStoreSubmitBadge(inStore.submission);
  const community = inStore.card && isCommunityStoreQapp(inStore.card.qapp) && <AppStoreCommunityBadge />;
  const { successText, failureText } = deriveAppImportStatus(app);
  const state = phase in STATES ? t(STATES[phase as keyof typeof STATES]) : undefined;
  const isBad = phase === "crashed" || phase === "broken";
  const meta = failureText ? (
    <Trouble>{failureText}</Trouble>
  ) : state && isBad ? (
    <Trouble>{state}</Trouble>
  ) : (
    (state ?? (
      <>
        <AppUsageMeta name={app.name} />
        {successText && <span className="truncate">{successText}</span>}
      </>
    ))
  );
  return (
    <GeneratedAppRow
      name={name}
      testId={`generated-app.${app.name}`}
      tile={
        <GeneratedAppTile emoji={app.icon_emoji} iconImage={app.icon_image}>
          <WaitingQuestions name={app.name} />
        </GeneratedAppTile>
      }
      badges={
        <>
          {badge && <AppStoreStatusBadge badge={badge} />}
          {!storeActions && community}
        </>
      }
      description={app.description}
      // The store's button leaves the name no room for it.
      meta={
        <>
          {meta}
          {storeActions && community}
        </>
      }
      // What is being updated already has nothing to offer.
      action={
        storeActions && inStore.card && phase !== "updating" && <StoreAction item={inStore.card} {...storeActions} />
      }
      openLabel={t("apps:open", { name })}
      onOpen={() => onAction("open", app)}
      menu={menu}
    />
  );
});

/** So many questions of the app wait for the owner. */
function WaitingQuestions({ name }: { name: string }) {
  const { t } = useTranslation(["common", "apps"]);
  const count = useAppPlatformPendingCounts().get(name);
  if (!count) return null;
  return (
    <span
      role="img"
      aria-label={t("apps:waiting", { count })}
      className="absolute -top-1 -right-1 grid h-[18px] min-w-[18px] place-items-center rounded-full bg-brand px-1 text-[0.6875rem]/none font-semibold text-on-brand tabular-nums ring-2 ring-surface"
    >
      {count}
    </span>
  );
}

// The sign that the album has by itself.
const FRAMED_PICTURE = "\u{1F5BC}\uFE0F";

type PhotosAppRowProps = {
  photos: NativeApp;
  manage: boolean;
  onAction: (action: AppAction) => void;
};

export const useAlbumTexts = (photos: Pick<NativeApp, "display_name" | "description"> | undefined) => {
  const { t } = useTranslation(["common", "apps"]);
  return {
    name: photos?.display_name || t("apps:photos.name"),
    description: photos?.description || t("apps:photos.description"),
  };
};

export const PhotosAppRow = memo(function PhotosAppRow({ photos, manage, onAction }: PhotosAppRowProps) {
  const { t } = useTranslation(["common", "apps"]);
  const { name, description } = useAlbumTexts(photos);
  const actions = ALL.filter(
    (action) => !OF_APPS.has(action) && (manage || (action !== "edit" && action !== "delete")),
  );
  const menu = useAppMenu(actions, photos.pinned, onAction).map((item) =>
    item.key === "delete" ? { ...item, label: t("apps:menu.uninstall") } : item,
  );
  const emoji = photos.icon_emoji === FRAMED_PICTURE ? "" : photos.icon_emoji;
  return (
    <GeneratedAppRow
      name={name}
      testId="generated-app.photos"
      tile={<GeneratedAppTile emoji={emoji} iconImage={photos.icon_image} fallbackIcon={<PhotosAppGlyph />} />}
      badges={<PhotosSystemBadge />}
      description={description}
      openLabel={t("apps:open", { name })}
      onOpen={() => onAction("open")}
      menu={menu}
    />
  );
});

export function AppStoreCommunityBadge() {
  const { t } = useTranslation(["common", "apps"]);
  return <Tag>{t("apps:storeSubmit.badge.community")}</Tag>;
}

export function PhotosSystemBadge() {
  const { t } = useTranslation(["common", "apps"]);
  return <Tag>{t("apps:photos.system")}</Tag>;
}

type DraftRowProps = {
  draft: AppDraft;
  onContinue: (draft: AppDraft) => void;
  onDiscard: (draft: AppDraft) => void;
};

export const useDraftTitle = () => {
  const { t } = useTranslation(["common", "apps"]);
  return ({ display_name, name }: Pick<AppDraft, "display_name" | "name">) =>
    display_name.trim() || name.trim() || t("apps:draft.untitled");
};

/** An app that an agent has begun. */
export function DraftRow({ draft, onContinue, onDiscard }: DraftRowProps) {
  const { t } = useTranslation(["common", "apps"]);
  const name = useDraftTitle()(draft);
  const menu: MenuItem[] = [
    { key: "continue", label: t("apps:draft.continue", { name }), icon: <Pencil />, onClick: () => onContinue(draft) },
    { key: "delete", label: t("apps:draft.discard"), icon: <Trash2 />, danger: true, onClick: () => onDiscard(draft) },
  ];
  return (
    <GeneratedAppRow
      name={name}
      testId={`generated-app.draft.${draft.id}`}
      tile={<GeneratedAppTile draft emoji={draft.icon_emoji} />}
      meta={<GeneratedAppDraftBadge />}
      openLabel={t("apps:draft.continue", { name })}
      onOpen={() => onContinue(draft)}
      menu={menu}
    />
  );
}
