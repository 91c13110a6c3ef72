import type { TransferNoticeCopy } from "#shared/notifications/transfer-copy.ts";
import { Scope } from "#shared/scope.ts";
import { i18n } from "#src/i18n/index.ts";
import { listNotificationPreferences, notificationPreferences } from "#src/services/notifications/preferences.ts";
import { desktop } from "#src/utils/desktop.ts";
import {
  getSessionEpoch,
  readOwnedRecord,
  subscribeSessionEpochBoundary,
  tokenStorage,
  writeOwnedRecord,
} from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useAuthStore } from "../auth/index.ts";

/** They may be changed on another computer. */
const READ_AGAIN_MS = 15 * 60_000;
const TRY_AGAIN_MS = 60_000;

/**
 * Keeps the host informed of what the account wants to hear of, and of the words for notices that it makes itself. The
 * last known wishes hold until new ones come: the device at home has news without the internet, too.
 */
export function startNoticePreferences(): () => void {
  const life = new Scope();
  const syncPreferences = desktop()?.notifications?.syncPreferences;
  if (!syncPreferences) return () => life.end();

  const tell = async () => {
    const { t } = await import("#src/i18n/notifications.ts");
    if (life.ended) return;
    const items = notificationPreferences(readOwnedRecord(STORAGE_KEYS.notificationPreferences));
    const sessionEpoch = Number(getSessionEpoch()) || 0;
    await syncPreferences({
      ready: items !== undefined,
      sessionEpoch,
      items: items ?? [],
      transferCopy: transferCopy(t),
    });
  };
  const changed = () =>
    void tell().catch((error: unknown) => console.warn("[desktop-notifications] preference sync failed:", error));

  let next: ReturnType<typeof setTimeout> | undefined;
  const refresh = async () => {
    clearTimeout(next);
    if (!tokenStorage.hasSession()) return;
    let wait = READ_AGAIN_MS;
    try {
      writeOwnedRecord(STORAGE_KEYS.notificationPreferences, await listNotificationPreferences());
      changed();
    } catch {
      // Without the internet, or for another account by now.
      wait = TRY_AGAIN_MS;
    }
    clearTimeout(next);
    if (!life.ended) next = setTimeout(() => void refresh(), wait);
  };
  life.add(() => clearTimeout(next));

  // The host forgets them with each change of the session, of which it has heard before.
  life.add(useAuthStore.subscribe(changed));
  life.add(
    subscribeSessionEpochBoundary(() => {
      changed();
      void refresh();
    }),
  );
  i18n.on("languageChanged", changed);
  life.add(() => i18n.off("languageChanged", changed));
  changed();
  void refresh();
  return () => life.end();
}

function transferCopy(t: typeof i18n.t): TransferNoticeCopy {
  const ofEach = (end: "completed" | "failed" | "partial_failed") => ({
    upload: t(`notifications:transfer.${end}.upload`),
    download: t(`notifications:transfer.${end}.download`),
  });
  return {
    body: "__NAME__",
    fallbackName: t("notifications:transfer.unnamed"),
    completed: ofEach("completed"),
    failed: ofEach("failed"),
    partial_failed: ofEach("partial_failed"),
  };
}
