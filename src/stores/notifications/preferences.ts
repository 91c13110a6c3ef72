import { TRANSFER_PLACES, type TransferNoticeCopy } from "#shared/notifications/transfer-copy.ts";
import { Scope } from "#shared/scope.ts";
import { i18n } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { sessionKey, sessionNumber, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { useAuthStore } from "../auth/index.ts";
import { followOtherWishes, loadWishes, useWishes } from "./wishes.ts";

/** They may be changed on another computer. */
const READ_AGAIN_MS = 15 * 60_000;
const TRY_AGAIN_MS = 60_000;

let knownBy: string | undefined;
/** Whether the host has taken the wishes of the account that is signed in now. */
export const knowsWishes = (): boolean => knownBy === sessionKey();

/** Keeps the host informed of what the account wants to hear of, and of the words for notices that it makes itself. */
export function startNoticePreferences(): () => void {
  const life = new Scope();
  const syncPreferences = desktop()?.notifications?.syncPreferences;
  if (!syncPreferences) return () => life.end();

  const tell = async () => {
    const [{ t }] = await Promise.all([import("#src/i18n/notifications.ts"), import("#src/i18n/transfer.ts")]);
    if (life.ended) return;
    const session = sessionKey();
    const { items } = useWishes.getState();
    const isTaken = await syncPreferences({
      ready: items !== undefined,
      sessionEpoch: sessionNumber(),
      items: [...(items ?? [])],
      transferCopy: transferCopy(t),
    });
    if (items && isTaken) knownBy = session;
  };
  const changed = () =>
    void tell().catch((error: unknown) => console.warn("[desktop-notifications] preference sync failed:", error));

  let next: ReturnType<typeof setTimeout> | undefined;
  const refresh = async () => {
    clearTimeout(next);
    if (!tokenStorage.hasSession()) return;
    const isKnown = await loadWishes();
    clearTimeout(next);
    if (!life.ended) next = setTimeout(() => void refresh(), isKnown ? READ_AGAIN_MS : TRY_AGAIN_MS);
  };
  life.add(() => clearTimeout(next));

  // The host forgets them with each change of the session, of which it has heard before.
  life.add(useAuthStore.subscribe(changed));
  life.add(useWishes.subscribe(changed));
  life.add(followOtherWishes());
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
    body: TRANSFER_PLACES.name,
    partly: t("notifications:transfer.partly", TRANSFER_PLACES),
    fallbackName: t("notifications:transfer.unnamed"),
    completed: ofEach("completed"),
    failed: ofEach("failed"),
    partial_failed: ofEach("partial_failed"),
    notInAlbum: t("transfer:reason.ALBUM"),
  };
}
