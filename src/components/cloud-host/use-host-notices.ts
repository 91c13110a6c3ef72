import { snMatches } from "#shared/device-serial.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { cloudExpiryNotice, listCloudHostNotices } from "#src/services/cloud-hosts/notices.ts";
import type { ManagedCloudHost } from "#src/services/cloud-hosts/records.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { noticeWords } from "./notice-words.ts";

/** What its owner has to know of a rented device, also after the warning was closed. */
export function useHostNotices(): (host: ManagedCloudHost, name: string) => string | undefined {
  const now = useNow(1000, false) + cloudClockAhead() * 1000;
  const { value: listed = [] } = useLoaded("rent-notices", () => listCloudHostNotices());
  return (host, name) => {
    const notice =
      listed.find((one) => one.instanceId === host.instanceId && snMatches(one.deviceSn, host.deviceSn)) ??
      cloudExpiryNotice(host, now);
    return notice && noticeWords(notice, name, now).title;
  };
}
