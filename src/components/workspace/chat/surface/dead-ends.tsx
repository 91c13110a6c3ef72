import { CircleAlert, RefreshCw, Server } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { isConnecting, useConnectionStore } from "#src/stores/connection/index.ts";
import { initRelayStore, useRelayStore } from "#src/stores/relay/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

type AgentNotFoundStateProps = { onRetry: () => void; onBack: () => void };

export function AgentNotFoundState({ onRetry, onBack }: AgentNotFoundStateProps) {
  const { t } = useTranslation(["chat", "common"]);
  return (
    <EmptyState
      data-chat-agent-not-found=""
      className="flex-1"
      icon={CircleAlert}
      title={t("agentIdRoute.notFound.title")}
      description={t("agentIdRoute.notFound.hint")}
      action={
        <div className="flex gap-2">
          <Button variant="outline" size="sm" onClick={onRetry}>
            <RefreshCw />
            {t("common:retry")}
          </Button>
          <Button variant="ghost" size="sm" onClick={onBack}>
            {t("common:back")}
          </Button>
        </div>
      }
    />
  );
}

/** The account has no device to talk with. */
export function NoDeviceState({ onConnect }: { onConnect: () => void }) {
  const { t } = useTranslation("chat");
  return (
    <EmptyState
      className="flex-1"
      icon={Server}
      title={t("noDevice.title")}
      description={t("noDevice.hint")}
      action={<Button onClick={onConnect}>{t("noDevice.connect")}</Button>}
    />
  );
}

/** The cloud doesn't say which devices the account has. It is asked again by itself, too. */
export function DevicesUnknownState() {
  const { t } = useTranslation(["device", "auth"]);
  const isAsked = useRelayStore(({ loadingDevices }) => loadingDevices);
  return (
    <EmptyState
      className="flex-1"
      icon={Server}
      title={t("unknown.title")}
      description={t("auth:errors.cloudUnreachable")}
      action={
        <Button variant="outline" size="sm" busy={isAsked} onClick={() => void initRelayStore()}>
          {t("outage.retry")}
        </Button>
      }
    />
  );
}

/** The device answers, but doesn't let the page in. It is tried again by itself, too. */
export function DeviceRefusesState({ reason }: { reason: string }) {
  const { t } = useTranslation("device");
  const { targetSn, phase, reconnect } = useConnectionStore();
  return (
    <EmptyState
      className="flex-1"
      icon={Server}
      title={t("refused.title", { device: deviceNameOf(targetSn) })}
      description={reason}
      action={
        <Button variant="outline" size="sm" busy={isConnecting(phase)} onClick={() => void reconnect()}>
          {t("outage.retry")}
        </Button>
      }
    />
  );
}

/** The device lets the page in, but doesn't say which agents it has. It is asked again by itself, too. */
export function AgentsUnknownState({ reason }: { reason: string }) {
  const { t } = useTranslation("common");
  const { loadingAgents, fetchAgents } = useWorkspaceStore();
  return (
    <EmptyState
      className="flex-1"
      icon={CircleAlert}
      title={t("loadFailed")}
      description={reason}
      action={
        <Button variant="outline" size="sm" busy={loadingAgents} onClick={() => void fetchAgents()}>
          {t("retry")}
        </Button>
      }
    />
  );
}
