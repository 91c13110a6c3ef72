import { useCallback, useEffect } from "react";
import type { AppPlatformPending } from "#src/services/apps/platform-actions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { findLiveApp, titleOf, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { publishAppPlatformPendingCounts } from "#src/stores/device-apps/platform-counts.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";
import { AppPlatformActionPrompt } from "./platform-action-prompt.tsx";

/** Asks on whatever page the owner is: also guests and an app's work in the background may want something. */
export function AppPlatformPendingHost() {
  // A question that is on screen stays there while the way to its device is sought anew.
  const client = useStandingLocalServerClient();
  return client && !isDetachedChat() ? <HostOf key={client.deviceSn} client={client} /> : null;
}

function HostOf({ client }: { client: LocalServerClient }) {
  const { deviceSn } = client;
  const { apps } = useNasAppCatalog();
  const isEnabled = apps?.some((app) => app.platform_actions && app.state !== "recycled") ?? false;
  const publish = useCallback(
    (open: readonly AppPlatformPending[]) => publishAppPlatformPendingCounts(deviceSn, open),
    [deviceSn],
  );
  useEffect(() => () => publish([]), [publish]);
  return (
    <AppPlatformActionPrompt
      client={client}
      enabled={isEnabled}
      appDisplayName={(name) => {
        const app = findLiveApp(apps, name);
        return app ? titleOf(app) : name;
      }}
      onPendingChange={publish}
    />
  );
}
