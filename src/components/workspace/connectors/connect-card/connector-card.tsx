import { useEffect, useRef, useState } from "react";
import { accountLabel } from "#src/components/profile/connectors/account-state-line.tsx";
import { serviceUse } from "#src/components/profile/connectors/kinds.ts";
import { useConnectorAccountUsage } from "#src/components/profile/connectors/use-account-usage.ts";
import { connectionTargets } from "#src/components/workspace/chat/attachments/connection-targets.ts";
import { useAttachmentDismiss } from "#src/components/workspace/chat/attachments/dismissal.ts";
import { attachmentActionSpec } from "#src/components/workspace/chat/attachments/payload.ts";
import type { AttachmentRendererProps } from "#src/components/workspace/chat/attachments/renderer.ts";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { OBSIDIAN } from "#src/services/connectors/cloud-api.ts";
import type { ConnectorProvider } from "#src/services/connectors/index.ts";
import { chatActivationOf, startChatProviderAuthorization } from "#src/stores/chat/connectors/activation.ts";
import { requestOpenChatConnectorsDrawer } from "#src/stores/chat/connectors/drawer.ts";
import { agentIdForConversation } from "#src/stores/chat/turns.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { isKnownToBeAllowed, refreshAgentConnectorPolicies } from "#src/stores/connectors/agent-policy.ts";
import { useConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { cancelConnecting, useConnecting } from "#src/stores/connectors/connecting.ts";
import { currentConnectorIdentityKey } from "#src/stores/connectors/identity.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { isSameService, serviceLabel } from "#src/utils/connectors/known-services.ts";
import { desktop } from "#src/utils/desktop.ts";
import { connectorCardFacts, inCardAuthorization } from "./connector-facts.ts";
import { ConnectCardFrame } from "./frame.tsx";
import { ConnectCardRow } from "./row.tsx";
import {
  type ConnectCardEvent,
  type ConnectCardInput,
  type ConnectCardRowView,
  deriveConnectCardView,
  initialConnectCard,
  reduceConnectCardLocal,
} from "./view.ts";

type CardProps = Pick<AttachmentRendererProps, "attachment" | "convId">;

/** An agent asks for services: each is connected here, and is then on in the chat that asked. */
export function ConnectorConnectCard(props: CardProps) {
  // Another account or device begins with a card in which nothing runs.
  return <Card key={currentConnectorIdentityKey()} {...props} />;
}

function Card({ attachment, convId }: CardProps) {
  const { t } = useTranslation("connections");
  const targets = connectionTargets(attachment);
  const catalogue = useConnectorCatalogue();
  const accountIds = catalogue?.data?.flatMap(({ connections }) => connections.map(({ id }) => id)).join(" ") ?? "";
  const usage = useConnectorAccountUsage(accountIds);
  const { hidden, dismiss } = useAttachmentDismiss(attachment, convId);
  const isConnected = useConnectionStore(selectIsConnected);
  const connecting = useConnecting(({ services }) => services);
  const [local, setLocal] = useState(initialConnectCard);
  const newest = useRef(local);

  const agentId = agentIdForConversation(convId) ?? "";
  const asksForNotes = targets.some((target) => isSameService(target, OBSIDIAN));
  useEffect(() => {
    if (asksForNotes && isConnected) void refreshAgentConnectorPolicies(agentId);
  }, [asksForNotes, isConnected, agentId]);
  const mayReadNotes = asksForNotes && isKnownToBeAllowed(agentId, OBSIDIAN, undefined);
  const facts = connectorCardFacts(targets, catalogue, usage.status === "idle" ? undefined : usage, mayReadNotes);
  const idOf = (target: string) => facts.rows.find((row) => row.target === target)?.provider?.id ?? target;
  const isElsewhere = (target: string) =>
    local.active?.target !== target && (connecting[idOf(target)]?.step ?? "failed") !== "failed";
  const input: ConnectCardInput = {
    kind: "connector",
    targets,
    connected: facts.connected,
    canStart: facts.canStart,
    confirmationPending: facts.confirmationPending,
    pending: targets.find(isElsewhere),
    deviceUsable: isConnected,
    dismissed: hidden,
    platform: desktop() ? "desktop" : "web",
  };
  /** False when the event was refused. */
  const send = (event: ConnectCardEvent): boolean => {
    const { rejected } = newest.current;
    newest.current = reduceConnectCardLocal(newest.current, event);
    setLocal(newest.current);
    return newest.current.rejected === rejected;
  };
  const launch = (target: string, provider: ConnectorProvider) => {
    const authorization = inCardAuthorization(provider);
    const { attemptId = 0 } = newest.current.active ?? {};
    if (!authorization) return void send({ type: "reject", target, attemptId });
    startChatProviderAuthorization(provider, authorization, {
      activation: chatActivationOf(agentId, convId),
      onPhase: (phase) =>
        phase === "waiting" || phase === "busy"
          ? send({ type: "progress", target, attemptId, phase })
          : send({ type: "settle", target, attemptId, outcome: phase }),
    });
  };
  const onPrimary = ({ target, primary }: ConnectCardRowView) => {
    const provider = facts.rows.find((row) => row.target === target)?.provider;
    if (primary?.action === "navigate") return requestOpenChatConnectorsDrawer({ focusProviderId: idOf(target) });
    if (!provider) return;
    const reopenable = provider.auth_type !== "web_session";
    if (send({ type: "start", target, reopenable, input })) launch(target, provider);
  };
  const onReopen = (target: string) => {
    const provider = facts.rows.find((row) => row.target === target)?.provider;
    if (provider && send({ type: "reopen", target, input })) launch(target, provider);
  };
  const close = attachmentActionSpec(attachment, "dismiss");
  const onClose = () => {
    const { active } = newest.current;
    if (active) void cancelConnecting(idOf(active.target));
    dismiss();
  };

  const device = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const view = deriveConnectCardView(local, input);
  if (view.hidden) return null;
  const single = view.layout === "horizontal";
  return (
    <ConnectCardFrame
      view={view}
      reason={attachment.fallbackText}
      onExpand={() => send({ type: "expand" })}
      onClose={close.available && !close.disabled ? onClose : undefined}
    >
      {view.rows.map((row) => {
        const { provider, open, authorized } = facts.rows.find(({ target }) => target === row.target) ?? {};
        const isOff = !open?.length && !!authorized?.length;
        const name = redactConnectorSecretText(provider?.name ?? serviceLabel(row.target));
        const use = serviceUse(provider ?? { id: row.target, name });
        const account = open?.[0];
        const title =
          view.summary && account
            ? t("card.account", { name, account: accountLabel(account.connection) })
            : single
              ? t("connectNamed", { service: name })
              : name;
        return (
          <ConnectCardRow
            key={row.target}
            row={row}
            name={name}
            title={title}
            purpose={isOff ? t("inTheWay.device", { device }) : use ? t(`uses.${use}`) : t("card.purpose")}
            single={single}
            offered={attachmentActionSpec(attachment, `connect:${row.target}`, `connect.${row.target}`, "connect")}
            onPrimary={() => onPrimary(row)}
            onReopen={() => onReopen(row.target)}
            onCancel={
              local.active?.target === row.target || row.state === "waiting"
                ? () => void cancelConnecting(idOf(row.target))
                : undefined
            }
          />
        );
      })}
    </ConnectCardFrame>
  );
}
