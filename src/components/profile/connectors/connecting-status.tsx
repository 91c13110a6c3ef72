import { TriangleAlert } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { t, useTranslation } from "#src/i18n/connections.ts";
import { connectorAuthorizationRoute } from "#src/services/connectors/authorization-rules.ts";
import type { ConnectorProvider } from "#src/services/connectors/index.ts";
import { isDeviceLocal } from "#src/services/connectors/policies/chat-rows.ts";
import { cancelConnecting, connectAccount, type Connecting } from "#src/stores/connectors/connecting.ts";
import { accountLabel } from "./account-state-line.tsx";

/** How far the user has come with connecting an account, in the second line of its service. */
export function ConnectingStatus({ provider, connecting }: { provider: ConnectorProvider; connecting: Connecting }) {
  useTranslation(["connections", "common"]);
  if (connecting.step === "failed") {
    const { reason, intent, told } = connecting;
    // Whoever renews an account is easily signed in as somebody else there.
    const renewed =
      reason === "failed" && intent.kind === "reauthorize"
        ? provider.connections.find(({ id }) => id === intent.connectionId)
        : undefined;
    return (
      <span className="flex items-start gap-1.5 text-warning">
        <TriangleAlert aria-hidden className="mt-[3px] size-3.5 shrink-0" />
        {renewed
          ? t("connections:failed.renewal", { account: accountLabel(renewed) })
          : (told ?? t(`connections:failed.${reason}`))}
      </span>
    );
  }
  return <>{stepText(provider, connecting.step)}</>;
}

/** Where the user goes on. */
export function stepText(provider: ConnectorProvider, step: Exclude<Connecting["step"], "failed">): string {
  const { name: service } = provider;
  if (step === "preparing") return t("connections:step.preparing", { service });
  if (step !== "waiting") return t(`connections:step.${step}`);
  if (isDeviceLocal(provider)) return t("connections:step.waitingForProgram", { service });
  const isWindow = connectorAuthorizationRoute(provider) === "desktop_web_session";
  return t(isWindow ? "connections:step.waitingForWindow" : "connections:step.waiting");
}

/** The way on from there. */
export function ConnectingAction({ provider, connecting }: { provider: ConnectorProvider; connecting: Connecting }) {
  const { t } = useTranslation(["connections", "common"]);
  if (connecting.step !== "failed") {
    return (
      <Button key="cancel" variant="ghost" size="sm" onClick={() => void cancelConnecting(provider.id)}>
        {t("common:cancel")}
      </Button>
    );
  }
  const { reason, intent } = connecting;
  if (reason === "unavailable") return null;
  return (
    <Button key="retry" variant="outline" size="sm" onClick={() => connectAccount(provider, intent)}>
      {t("common:retry")}
    </Button>
  );
}
