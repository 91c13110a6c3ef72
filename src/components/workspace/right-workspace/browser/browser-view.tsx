import { Globe } from "lucide-react";
import { useState } from "react";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { useBrowserHostStore } from "#src/stores/pc-node/index.ts";
import type { BrowserTarget } from "../workspace-state.ts";
import { AgentBrowserActivityBanner } from "./activity-banner.tsx";
import { BrowserHostBridge } from "./host/browser-host-bridge.tsx";
import { LiveTab } from "./live-tab.tsx";
import { useConversationBrowser } from "./use-conversation-browser.ts";

type BrowserViewProps = { agentId: string; conversationId: string | null; target: BrowserTarget | undefined };

/** The tab that the agent has handed over, to look at and to use. */
export function BrowserView({ agentId, conversationId, target }: BrowserViewProps) {
  const { t } = useTranslation("chat");
  const client = useLocalServerClient();
  const backend = useConversationBrowser(client, agentId, conversationId, true);
  const [known, setKnown] = useState(backend);
  // One question that fails, or a change of the way to the device, doesn't take away what is being looked at.
  if ((backend === "camofox" || backend === "desktop") && known !== backend) setKnown(backend);
  const hasPageHere = useBrowserHostStore(
    ({ pages }) => conversationId !== null && pages[conversationId] !== undefined,
  );
  if (hasPageHere && conversationId && !target) return <BrowserHostBridge sessionId={conversationId} />;
  if (known === "camofox" && target)
    return (
      <div className="relative flex min-h-0 flex-1 flex-col">
        <LiveTab key={JSON.stringify(target)} target={target} deviceSn={client?.deviceSn} />
        {conversationId && <AgentBrowserActivityBanner sessionId={conversationId} />}
      </div>
    );
  if (backend === "loading") return null;
  if (backend === "error") return <DataUnavailableState availability="failed" className="flex-1" />;
  return (
    <EmptyState
      icon={Globe}
      title={t("liveBrowser.nothing")}
      description={t(target ? "liveBrowser.elsewhere" : "liveBrowser.nothingHint")}
      className="flex-1"
    />
  );
}
