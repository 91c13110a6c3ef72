import { useEffect, useEffectEvent, useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useCreditScope } from "#src/hooks/credits/use-credit-resource.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import { rentedDevices } from "#src/services/cloud-hosts/calls.ts";
import {
  type CloudHostNotice,
  markCloudExpirySeen,
  nextCloudHostNotice,
  tellPopupShown,
} from "#src/services/cloud-hosts/notices.ts";
import { renewalProduct } from "#src/services/cloud-hosts/records.ts";
import { bindingOf, tellingDeviceName } from "#src/services/devices/index.ts";
import { onReturn } from "#src/services/page/on-return.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { again } from "#src/services/page/again.ts";
import { noticeWords } from "./notice-words.ts";

const LOOK_EVERY_MS = 30 * 60_000;
/** A start may still lead to the renewal itself. */
const FIRST_LOOK_MS = 3000;
/** Who comes back often is told often enough. */
const REST_MS = 5 * 60_000;

type Shown = { notice: CloudHostNotice; claimId: string; mayRenew: boolean };

/** Warns of the end of a rented device. Another account or region begins anew. */
export function CloudNotificationBridge() {
  const scope = useCreditScope();
  const owner = tokenStorage.getUserSub();
  return owner ? <OwnedCloudNotifications key={`${scope} ${owner}`} owner={owner} /> : null;
}

function OwnedCloudNotifications({ owner }: { owner: string }) {
  const { t } = useTranslation(["rental", "common"]);
  const { openSettings } = useSettingsNav();
  const [shown, setShown] = useState<Shown>();
  const [isOpen, setOpen] = useState(false);
  const now = useNow(60_000) + cloudClockAhead() * 1000;
  // What stands there is read and closed before anything else comes.
  const mayCome = useEffectEvent(() => !isOpen && !document.hidden);
  useEffect(() => {
    const stop = new AbortController();
    let lookedAt = Infinity;
    const look = async () => {
      if (!mayCome() || !(performance.now() - lookedAt >= REST_MS)) return;
      lookedAt = performance.now();
      const next = await nextCloudHostNotice(owner, stop.signal).catch(() => undefined);
      if (!next || stop.signal.aborted) return;
      // Where that can't be read, the page it leads to tells.
      const { hosts, products } = await rentedDevices(stop.signal).catch(() => ({ hosts: [], products: [] }));
      if (stop.signal.aborted) return;
      const host = hosts.find(({ instanceId }) => instanceId === next.notice.instanceId);
      setShown({ ...next, mayRenew: !host || renewalProduct(host, products) !== undefined });
      setOpen(true);
    };
    const first = setTimeout(() => {
      lookedAt = -Infinity;
      void look();
    }, FIRST_LOOK_MS);
    const ends = [again(LOOK_EVERY_MS, () => void look()), onReturn(() => void look())];
    return () => {
      clearTimeout(first);
      for (const end of ends) end();
      stop.abort();
    };
  }, [owner]);
  const devices = useRelayStore((state) => state.devices);
  if (!shown) return null;
  const { notice, claimId, mayRenew } = shown;
  const binding = bindingOf(devices, notice.deviceSn);
  const close = () => {
    setOpen(false);
    // Only who had it before their eyes has seen it.
    const isSeen = document.visibilityState === "visible" && document.hasFocus();
    if (isSeen && notice.kind === "cloud_host.expiring_strong") void markCloudExpirySeen(owner, notice);
    tellPopupShown(claimId).catch(() => {});
  };
  const words = noticeWords(notice, (binding && tellingDeviceName(binding, devices)) ?? "Tolv Cloud", now, mayRenew);
  return (
    <Modal
      open={isOpen}
      onClose={close}
      title={words.title}
      footer={
        <>
          <Button variant="ghost" onClick={close}>
            {t(words.way ? "notice.later" : "common:close")}
          </Button>
          {words.way && (
            <Button
              onClick={() => {
                close();
                openSettings("devices");
              }}
            >
              {t(`notice.${words.way}`)}
            </Button>
          )}
        </>
      }
    >
      {words.text}
    </Modal>
  );
}
