import type { TFunction } from "i18next";
import { hasBroughtSome, hereOf, isPartly, lacksOnlyAlbum } from "#shared/transfer/account.ts";
import { notify } from "#src/components/ui/notify.tsx";
import "#src/i18n/notifications.ts";
import { t as translate } from "#src/i18n/transfer.ts";
import { type CenterTask, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { taskTitle } from "./task-texts.ts";

const NOTICE = "failed-transfer";
const SHOWN_MS = 12_000;

/** Uploads of the page tell of their failures by themselves, and an import tries again what has failed. */
const hasFailed = ({ status, ofPage, ofImport }: CenterTask): boolean =>
  !ofPage && !ofImport && (status === "failed" || status === "partial_failed");

/** Tells of transfers that fail while the window has the focus, and the system tells nothing. The result ends that. */
export function tellFailedTransfers(t: TFunction<"transfer">): () => void {
  const since = Date.now();
  return useTaskCenterStore.subscribe(({ tasks, modalOpen, openTaskCenterModal }, before) => {
    // Whoever has the list before them needs no way to it.
    if (modalOpen && !before.modalOpen) notify.dismiss(NOTICE);
    if (tasks === before.tasks || modalOpen || !document.hasFocus()) return;
    const known = new Map(before.tasks.map((task) => [task.id, task]));
    const isNews = (task: CenterTask) => {
      const earlier = known.get(task.id);
      return hasFailed(task) && (earlier ? !hasFailed(earlier) : task.updatedAt >= since);
    };
    const failed = tasks.find(isNews);
    if (!failed) return;
    const { type, account } = failed;
    const title = taskTitle(failed, t);
    const end = hasBroughtSome(account) && type !== "task" ? "partial_failed" : "failed";
    const words = `notifications:transfer.${end}.${type}` as "notifications:transfer.failed.upload";
    notify.error(lacksOnlyAlbum(failed) ? t("reason.ALBUM") : translate(words), {
      // Of many that fail together the last one is named.
      id: NOTICE,
      description: isPartly(account)
        ? translate("notifications:transfer.partly", { name: title, here: hereOf(account), wanted: account.wanted })
        : title,
      duration: SHOWN_MS,
      closeButton: true,
      action: { label: t("show"), onClick: () => openTaskCenterModal({ tab: type, view: "list" }) },
    });
  });
}
