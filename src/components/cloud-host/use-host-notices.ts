import { useEffect, useEffectEvent } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useNow } from "#src/hooks/use-now.ts";
import {
  cloudExpiryNotice,
  cloudNoticeCopyKey,
  isAboutTerm,
  listCloudHostNotices,
} from "#src/services/cloud-hosts/notices.ts";
import type { ManagedCloudHost } from "#src/services/cloud-hosts/records.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { noticeWords } from "./notice-words.ts";

const MINUTE_MS = 60_000;
const readNotices = () => listCloudHostNotices();

/** What its owner has to know of each of these rented devices, also after the warning was closed. */
export function useHostNotices(
  hosts: readonly ManagedCloudHost[],
): (host: ManagedCloudHost, name: string) => string | undefined {
  const now = useNow(MINUTE_MS) + cloudClockAhead() * 1000;
  const { data: listed = [], follow } = useCreditResource("rent-notices", readNotices);
  // After a payment there is something else to say, or nothing.
  const terms = hosts
    .map(({ instanceId, expiresAt, resourceStatus }) => `${instanceId} ${expiresAt} ${resourceStatus}`)
    .join();
  const onTerms = useEffectEvent((_terms: string) => follow());
  useEffect(() => onTerms(terms), [terms]);
  return (host, name) => {
    const isAbout = (one: (typeof listed)[0]) =>
      one.instanceId === host.instanceId && snMatches(one.deviceSn, host.deviceSn) && isAboutTerm(one, host);
    const notice = listed.find(isAbout) ?? cloudExpiryNotice(host, now);
    // That its rent has ended stands beside it anyway.
    return notice && cloudNoticeCopyKey(notice) !== "retained" ? noticeWords(notice, name, now).title : undefined;
  };
}
