import { useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { IMChannelView } from "#src/components/workspace/im-channel/channel-view.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import "#src/i18n/profile.ts";
import { loadIMChannels } from "#src/stores/im-channel/channels.ts";
import { useNoDeviceBound } from "#src/stores/relay/no-device-bound.ts";
import { NoDevice } from "../devices/no-device.tsx";
import { useSettingsNav, useSettingsSearch } from "../settings/use-settings-nav.ts";

/** Whoever is about to look at the page finds its lists there. */
export const preloadIMSettings = (): void => void loadIMChannels().catch(() => {});

/** On which messengers the agents answer. */
export function IMSettingsPage() {
  const { t } = useTranslation("profile");
  useSettingsPageHeader(t("nav.im"));
  const { imConnect, imAgent } = useSettingsSearch();
  const { gotoSection, searchNow } = useSettingsNav();
  /** What was closed doesn't open again when the user comes back to the page. */
  const forgetNamed = () => {
    const now = searchNow();
    if (now.imConnect) gotoSection("im", { imAgent: now.imAgent }, { replace: true });
  };
  const hasNoDevice = useNoDeviceBound();
  return (
    <SubViewLayout>
      {hasNoDevice ? (
        <NoDevice />
      ) : (
        <IMChannelView key={imAgent} connectKind={imConnect} agentId={imAgent} onLeft={forgetNamed} />
      )}
    </SubViewLayout>
  );
}
