import { useEffect, useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useCreditScope } from "#src/hooks/credits/use-credit-resource.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import {
  claimCloudHostPopup,
  type CloudHostNotice,
  fetchCloudHostPopupNotice,
  isCloudExpirySeen,
  markCloudExpirySeen,
  tellPopupShown,
} from "#src/services/cloud-hosts/notices.ts";
import { formatCreditDate } from "#src/utils/credits/format.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

const LOOK_EVERY_MS = 30 * 60_000;

type Shown = { notice: CloudHostNotice; claimId: string };

/** A warning that is due and that the user hasn't seen on this computer. */
async function nextNotice(owner: string, signal: AbortSignal): Promise<Shown | undefined> {
  const claim = await claimCloudHostPopup(signal);
  const notice = claim && (await fetchCloudHostPopupNotice(claim.id, signal));
  if (!claim || !notice) return undefined;
  if (!(await isCloudExpirySeen(owner, notice))) return { notice, claimId: claim.claimId };
  await tellPopupShown(claim.claimId);
  return undefined;
}

/** Warns of the end of a rented device. Another account or region begins anew. */
export function CloudNotificationBridge() {
  const scope = useCreditScope();
  const owner = tokenStorage.getUserSub();
  return owner ? <OwnedCloudNotifications key={`${scope} ${owner}`} owner={owner} /> : null;
}

function OwnedCloudNotifications({ owner }: { owner: string }) {
  const { t } = useTranslation("rental");
  const { openSettings } = useSettingsNav();
  const [shown, setShown] = useState<Shown>();
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const stop = new AbortController();
    const look = async () => {
      if (document.hidden) return;
      const next = await nextNotice(owner, stop.signal).catch(() => undefined);
      if (!next || stop.signal.aborted) return;
      setShown(next);
      setOpen(true);
    };
    void look();
    const timer = setInterval(() => void look(), LOOK_EVERY_MS);
    return () => {
      clearInterval(timer);
      stop.abort();
    };
  }, [owner]);
  if (!shown) return null;
  const { notice, claimId } = shown;
  const close = () => {
    setOpen(false);
    void markCloudExpirySeen(owner, notice);
    tellPopupShown(claimId).catch(() => {});
  };
  const kind =
    notice.kind === "cloud_host.cleared"
      ? "cleared"
      : notice.kind === "cloud_host.expiring_strong"
        ? "expiring"
        : "expired";
  const end = kind === "expiring" ? notice.expiresAt : notice.retentionUntil;
  return (
    <Modal
      open={isOpen}
      onClose={close}
      title={t(`notice.${kind}Title`, { device: "Tolv Cloud" })}
      footer={
        <>
          <Button variant="ghost" onClick={close}>
            {t("notice.later")}
          </Button>
          {kind !== "cleared" && (
            <Button
              onClick={() => {
                close();
                openSettings("devices");
              }}
            >
              {t("notice.renew")}
            </Button>
          )}
        </>
      }
    >
      {t(`notice.${kind}`, { date: end && formatCreditDate(end) })}
    </Modal>
  );
}
