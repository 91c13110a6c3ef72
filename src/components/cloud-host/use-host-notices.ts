import { useEffect, useEffectEvent } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useNow } from "#src/hooks/use-now.ts";
import {
  type CloudHostNotice,
  cloudExpiryNotice,
  cloudNoticeCopyKey,
  isAboutTerm,
  listCloudHostNotices,
} from "#src/services/cloud-hosts/notices.ts";
import type { ManagedCloudHost } from "#src/services/cloud-hosts/records.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { noticeWords, type Words } from "./notice-words.ts";

const MINUTE_MS = 60_000;
const readNotices = () => listCloudHostNotices();

/** What its owner has to know of each of these rented devices, in words, for as long as it is so. */
export function useHostWords(
  hosts: readonly ManagedCloudHost[],
): (host: ManagedCloudHost, name: string) => (Words & { notice: CloudHostNotice }) | undefined {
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
    return notice && { ...noticeWords(notice, name, now), notice };
  };
}

/** The same as a line beside the device. That its rent has ended stands there anyway. */
export function useHostNotices(
  hosts: readonly ManagedCloudHost[],
): (host: ManagedCloudHost, name: string) => string | undefined {
  const wordsOf = useHostWords(hosts);
  return (host, name) => {
    const words = wordsOf(host, name);
    return words && cloudNoticeCopyKey(words.notice) !== "retained" ? words.title : undefined;
  };
}
