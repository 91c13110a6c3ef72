import { RefreshCw } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { GeneratedAppFrame } from "#src/components/workspace/generated-app/app-frame.tsx";
import { AppGone } from "#src/components/workspace/generated-app/app-state.tsx";
import { AppPlatformActionPrompt } from "#src/components/workspace/generated-app/platform-actions/platform-action-prompt.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { whenAppEnds } from "#src/services/apps/beside/when-app-ends.ts";
import { prepareAppFrameURL } from "#src/services/apps/frame-address.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { findLiveApp, madeAtOf, titleOf, useAppsOf } from "#src/stores/device-apps/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

type AppViewerProps = { baseUrl: string; deviceSn: string; appName: string; title: string; madeAt?: number };

/** An app in a window of its own, for as long as the device has it. */
export function AppViewer({ baseUrl, deviceSn, appName, title: titleThen, madeAt }: AppViewerProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [client] = useState(() => createLocalServerClient(baseUrl, deviceSn, undefined, true));
  const { apps, status, reload } = useAppsOf(deviceSn, client);
  const app = findLiveApp(apps, appName);
  // Another one may have its name by now.
  const isGone = apps !== undefined && (!app || (madeAt !== undefined && madeAtOf(app) !== madeAt));
  const title = app && !isGone ? titleOf(app) : titleThen;
  const onMaybeGone = useEffectEvent(() => reload());
  useEffect(() => (isGone ? undefined : whenAppEnds(client, appName, () => onMaybeGone())), [client, appName, isGone]);
  useEffect(() => onFocus(() => void onMaybeGone()), []);
  const [reloadToken, setReloadToken] = useState(0);
  const prepare = async (frameName: string) => {
    // The way to the device may have changed since the window was opened.
    const route = await desktop()?.deviceConnections?.currentRoute?.(deviceSn);
    const now = createLocalServerClient(route?.baseUrl ?? baseUrl, deviceSn, undefined, true);
    return prepareAppFrameURL(now, appName, "http", frameName, madeAt);
  };
  if (isGone) {
    return (
      <ViewerFrame title={title}>
        <AppGone />
      </ViewerFrame>
    );
  }
  return (
    <ViewerFrame
      title={title}
      actions={
        <IconButton label={t("apps:page.reload")} onClick={() => setReloadToken((before) => before + 1)}>
          <RefreshCw className="size-4" strokeWidth={1.75} />
        </IconButton>
      }
    >
      <GeneratedAppFrame title={title} prepareSrc={prepare} reloadToken={reloadToken} />
      <AppPlatformActionPrompt
        client={client}
        // Without the list nobody knows whether it asks.
        enabled={app?.platform_actions ?? status === "error"}
        appName={appName}
        appDisplayName={() => title}
      />
    </ViewerFrame>
  );
}
