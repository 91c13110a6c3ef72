import { snMatches } from "#shared/device-serial.ts";
import { GhostButton, InfoRow, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import { rentedDevices } from "#src/services/cloud-hosts/calls.ts";
import { useSettingsNav } from "../profile/settings/use-settings-nav.ts";
import { useHostNotices } from "./use-host-notices.ts";
import { useRentLife } from "./use-rent-life.ts";

/** What is rented with this device, until when, and what has to be known about that. */
export function RentRow({ deviceSn }: { deviceSn: string }) {
  const { t } = useTranslation(["rental", "common"]);
  const lifeOf = useRentLife();
  const { gotoSection } = useSettingsNav();
  const {
    value: hosts = [],
    hasFailed,
    retry,
  } = useLoaded("rented-devices", async () => (await rentedDevices()).hosts);
  const noticeOf = useHostNotices(hosts);
  if (hasFailed) return <ProfileSettingRow label={t("listFailed")} actionLabel={t("common:retry")} onAction={retry} />;
  const host = hosts.find((one) => snMatches(one.deviceSn, deviceSn));
  if (!host) return null;
  const name = host.displayName || t("yours");
  const notice = noticeOf(host, host.displayName || host.deviceSn);
  return (
    <>
      <InfoRow label={name} value={lifeOf(host)} />
      {notice && (
        <ProfileSettingRow
          label={<span className="text-warning">{notice}</span>}
          control={
            <GhostButton onClick={() => gotoSection("devices")}>
              {t(host.canRenew ? "renew" : "notice.look")}
            </GhostButton>
          }
        />
      )}
    </>
  );
}
