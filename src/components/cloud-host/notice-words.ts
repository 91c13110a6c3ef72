import { t } from "#src/i18n/rental.ts";
import { type CloudHostNotice, cloudNoticeCopyKey } from "#src/services/cloud-hosts/notices.ts";
import { formatCreditDate } from "#src/utils/credits/format.ts";

export type Words = {
  title: string;
  /** The same in a few words, for the rail; absent where nobody can do anything about it. */
  row: string | undefined;
  text: string;
  /** What the user can do about it, under Devices. */
  way: "renew" | "look" | undefined;
};

/** What is said of a rented device, by what has happened to it and by whether it still runs. */
export function noticeWords(notice: CloudHostNotice, device: string, now: number, mayRenew = true): Words {
  const topic = cloudNoticeCopyKey(notice);
  const titled = (name: (typeof titles)[keyof typeof titles]) => t(`rental:notice.${name}`, { device });
  const title = titled(titles[topic]);
  if (topic === "cleared" || topic === "clearing")
    return { title, row: undefined, text: t(`rental:notice.${topic}`), way: undefined };
  if (topic === "actionRequired" || topic === "unknown")
    return {
      title,
      row: t("rental:rows.actionRequired", { device }),
      text: t("rental:notice.actionRequired"),
      way: "look",
    };
  const { expiresAt, retentionUntil } = notice;
  const isAfterEnd = topic === "retained" || topic === "deletionWarning";
  // A warning may stand there until what it warns of has happened.
  const isOver = isAfterEnd || Date.parse(expiresAt) <= now;
  const about = topic === "deletionWarning" || (topic === "renewalFailed" && !isOver) ? topic : undefined;
  const row = t(`rental:rows.${about ?? (isOver ? "expired" : "expiring")}`, {
    date: formatCreditDate(expiresAt),
    device,
  });
  if (!mayRenew) {
    const end = Date.parse(retentionUntil) ? retentionUntil : expiresAt;
    return { title, row, text: t("rental:notice.notRenewable", { date: formatCreditDate(end) }), way: "look" };
  }
  const date = isOver ? retentionUntil : expiresAt;
  const text = Number.isNaN(Date.parse(date))
    ? t("rental:notice.renewIt")
    : t(`rental:notice.${isOver ? "expired" : topic}`, { date: formatCreditDate(date) });
  return { title: isOver && !isAfterEnd ? titled("expiredTitle") : title, row, text, way: "renew" };
}

const titles = {
  trial: "expiringTitle",
  expiring: "expiringTitle",
  retained: "expiredTitle",
  deletionWarning: "deletionTitle",
  clearing: "clearingTitle",
  cleared: "clearedTitle",
  renewalFailed: "renewalFailedTitle",
  actionRequired: "actionTitle",
  unknown: "actionTitle",
} as const;
