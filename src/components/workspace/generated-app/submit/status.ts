import type {
  AppStoreSubmissionItem,
  AppStoreSubmissionList,
} from "#src/services/local-server/domains/store-submission-records.ts";

export type AppStoreBadge =
  | "submitting"
  | "submit_failed"
  | "reviewing"
  | "published"
  | "rejected"
  | "taken_down"
  | "cancelled";
export type StoreMenuAction =
  | "progress"
  | "resubmit"
  | "review_status"
  | "new_version"
  | "rejection"
  | "takedown"
  | "submit";

const isRunning = ({ job }: AppStoreSubmissionItem) =>
  job !== undefined && job.stage !== "done" && job.stage !== "failed";

const BY_STATUS: Readonly<Record<string, AppStoreBadge>> = {
  upload_pending: "submit_failed",
  upload_failed: "submit_failed",
  reviewing: "reviewing",
  published: "published",
  rejected: "rejected",
  taken_down_by_author: "taken_down",
  taken_down_by_system: "taken_down",
};

/** Where an app stands on its way to the store. */
export function appStoreSubmitBadge(item: AppStoreSubmissionItem | undefined): AppStoreBadge | undefined {
  if (!item) return undefined;
  if (isRunning(item)) return "submitting";
  if (item.job?.stage === "failed") return "submit_failed";
  if (!item.has_record) return undefined;
  if (item.status === "cancelled") return item.listed ? "published" : "cancelled";
  return BY_STATUS[item.status];
}

/** Only before somebody looks at it. What the device has taken back itself is gone already. */
export const appStoreCanWithdraw = (item: AppStoreSubmissionItem): boolean =>
  item.has_record &&
  item.created_by_me &&
  item.submission_id !== "" &&
  !isRunning(item) &&
  (item.status === "upload_failed" || item.status === "upload_pending") &&
  !item.last_error?.withdrawn &&
  !item.job?.error?.withdrawn;

/** It was in the store once. */
const wasListed = ({ listed, published_version, current_release_id }: AppStoreSubmissionItem) =>
  listed || published_version !== "" || current_release_id !== "";

export function statusMenuActions(item: AppStoreSubmissionItem | undefined): StoreMenuAction[] {
  const badge = appStoreSubmitBadge(item);
  if (!item || !badge) return ["submit"];
  const actions: Record<AppStoreBadge, StoreMenuAction[]> = {
    submitting: ["progress"],
    submit_failed: ["resubmit"],
    reviewing: ["review_status"],
    published: ["new_version"],
    rejected: ["rejection", "resubmit"],
    taken_down: [item.status === "taken_down_by_system" ? "takedown" : "new_version"],
    cancelled: [wasListed(item) ? "new_version" : "submit"],
  };
  return actions[badge];
}

/** The listings that this user has published from this device, by their ids. Names prove nothing. */
export function myPublishedAssets(list: AppStoreSubmissionList | undefined): ReadonlyMap<string, string> {
  const items = new Map(list?.items.map((item) => [item.asset_id, item]));
  return new Map(
    Object.entries(list?.published ?? {}).filter((entry): entry is [string, string] => {
      const [assetId, app] = entry;
      const item = items.get(assetId);
      return assetId !== "" && item?.live === true && item.created_by_me && item.app === app;
    }),
  );
}
