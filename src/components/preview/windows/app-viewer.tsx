import { RefreshCw } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton } from "#src/components/ui/icon-button.tsx";
import { GeneratedAppFrame } from "#src/components/workspace/generated-app/app-frame.tsx";
import { AppPlatformActionPrompt } from "#src/components/workspace/generated-app/platform-actions/platform-action-prompt.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { prepareAppFrameURL } from "#src/services/apps/frame-address.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { findLiveApp } from "#src/stores/device-apps/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

type AppViewerProps = { baseUrl: string; deviceSn: string; appName: string; title: string; madeAt?: number };

/** What this app wants to be allowed. Without the list of apps nobody knows whether it asks, so it is looked up. */
function Questions({ baseUrl, deviceSn, appName, title }: AppViewerProps) {
  const [client] = useState(() => createLocalServerClient(baseUrl, deviceSn, undefined, true));
  const [asks, setAsks] = useState(false);
  useEffect(() => {
    const { isOver, end } = ownLife();
    client.listNasApps().then(
      (apps) => isOver() || setAsks(findLiveApp(apps, appName)?.platform_actions ?? false),
      () => isOver() || setAsks(true),
    );
    return end;
  }, [client, appName]);
  return <AppPlatformActionPrompt client={client} enabled={asks} appName={appName} appDisplayName={() => title} />;
}

/** An app in a window of its own. */
export function AppViewer({ baseUrl, deviceSn, appName, title, madeAt }: AppViewerProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [reloadToken, setReloadToken] = useState(0);
  const prepare = async (frameName: string) => {
    // The way to the device may have changed since the window was opened.
    const route = await desktop()?.deviceConnections?.currentRoute?.(deviceSn);
    const client = createLocalServerClient(route?.baseUrl ?? baseUrl, deviceSn, undefined, true);
    return prepareAppFrameURL(client, appName, "http", frameName, madeAt);
  };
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
      <Questions baseUrl={baseUrl} deviceSn={deviceSn} appName={appName} title={title} />
    </ViewerFrame>
  );
}
