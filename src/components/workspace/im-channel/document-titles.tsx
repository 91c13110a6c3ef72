import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { currentIMClient, imDeviceKey } from "#src/stores/im-channel/channels.ts";

/** A few of the documents that an agent may read, so that its owner sees what was allowed. */
export function DocumentTitles({ channelId }: { channelId: number }) {
  const { t } = useTranslation("imChannel");
  const { value } = useLoaded(
    `document titles ${imDeviceKey()} ${channelId}`,
    async () => (await currentIMClient()?.getFeishuDocTitles(channelId)) ?? [],
  );
  return value?.length ? (
    <p className="mt-1 text-footnote wrap-anywhere">{t("dataAccess.titles", { titles: value.join(" · ") })}</p>
  ) : null;
}
