import { useEffect, useEffectEvent, useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useCreditResource, useCreditScope } from "#src/hooks/credits/use-credit-resource.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { useWaitingRows } from "#src/hooks/use-waiting-rows.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import { managedInventory, rentedDevices } from "#src/services/cloud-hosts/calls.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import {
  type CloudHostNotice,
  markCloudExpirySeen,
  nextCloudHostNotice,
  tellPopupShown,
} from "#src/services/cloud-hosts/notices.ts";
import { type ManagedCloudHost, renewalProduct } from "#src/services/cloud-hosts/records.ts";
import { bindingOf, tellingDeviceName } from "#src/services/devices/index.ts";
import { onReturn } from "#src/services/page/on-return.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { again } from "#src/services/page/again.ts";
import { noticeWords } from "./notice-words.ts";
import { useHostWords } from "./use-host-notices.ts";

const LOOK_EVERY_MS = 30 * 60_000;
/** A start may still lead to the renewal itself. */
const FIRST_LOOK_MS = 3000;
/** Who comes back often is told often enough. */
const REST_MS = 5 * 60_000;

/** How long a notice stays that a device is gone. It also stands behind the bell. */
const GONE_MS = 15_000;
const NO_HOSTS: readonly ManagedCloudHost[] = [];
const readHosts = () => managedInventory();

type Shown = { notice: CloudHostNotice; claimId: string; mayRenew: boolean };

/** Tells of the ends of rented devices. Another account or region begins anew. */
export function CloudNotificationBridge() {
  const scope = useCreditScope();
  const owner = tokenStorage.getUserSub();
  const isRenting = useRelayStore(({ devices }) => devices.some(isCloudHostDeviceBinding));
  // What the cloud has just told is read once more.
  const [news, setNews] = useState(0);
  if (!owner) return null;
  const key = `${scope} ${owner}`;
  return (
    <>
      <OwnedCloudNotifications key={key} owner={owner} onNews={() => setNews((count) => count + 1)} />
      {isRenting && <WaitingRents key={`${key} ${news}`} owner={owner} />}
    </>
  );
}

/** What ends or needs its owner waits in the rail until it is renewed or over. */
function WaitingRents({ owner }: { owner: string }): null {
  const { openSettings } = useSettingsNav();
  const { data: hosts = NO_HOSTS } = useCreditResource("waiting-rents", readHosts);
  const wordsOf = useHostWords(hosts);
  const devices = useRelayStore((state) => state.devices);
  useWaitingRows(
    hosts.flatMap((host) => {
      const binding = bindingOf(devices, host.deviceSn);
      const words = wordsOf(host, (binding && tellingDeviceName(binding, devices)) ?? host.displayName);
      if (!words?.row) return [];
      const { row, notice } = words;
      const onChoose = () => {
        if (notice.kind === "cloud_host.expiring_strong") void markCloudExpirySeen(owner, notice);
        openSettings("devices");
      };
      return [{ id: `rent-${host.instanceId}`, kind: "rent" as const, text: row, onChoose }];
    }),
  );
  return null;
}

/** Only the last warning before everything on a device is deleted opens by itself. */
function OwnedCloudNotifications({ owner, onNews }: { owner: string; onNews: () => void }) {
  const { t } = useTranslation(["rental", "common"]);
  const { openSettings } = useSettingsNav();
  const [shown, setShown] = useState<Shown>();
  const [isOpen, setOpen] = useState(false);
  const now = useNow(60_000) + cloudClockAhead() * 1000;
  // What stands there is read and closed before anything else comes.
  const mayCome = useEffectEvent(() => !isOpen && !document.hidden);
  const tellQuietly = useEffectEvent((notice: CloudHostNotice, claimId: string) => {
    onNews();
    tellPopupShown(claimId).catch(() => {});
    if (notice.kind !== "cloud_host.cleared") return;
    const { title, text } = noticeWords(notice, "Tolv Cloud", now);
    notify.info(title, { description: text, duration: GONE_MS, closeButton: true });
  });
  useEffect(() => {
    const stop = new AbortController();
    let lookedAt = Infinity;
    const look = async () => {
      if (!mayCome() || !(performance.now() - lookedAt >= REST_MS)) return;
      lookedAt = performance.now();
      const next = await nextCloudHostNotice(owner, stop.signal).catch(() => undefined);
      if (!next || stop.signal.aborted) return;
      if (next.notice.kind !== "cloud_host.deletion_warning") return tellQuietly(next.notice, next.claimId);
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
