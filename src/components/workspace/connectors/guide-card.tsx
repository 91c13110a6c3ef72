import { Plug } from "lucide-react";
import { useEffect, useState, useSyncExternalStore } from "react";
import { accountLabel } from "#src/components/profile/connectors/account-state-line.tsx";
import { stepText } from "#src/components/profile/connectors/connecting-status.tsx";
import { useConnectorAccountUsage } from "#src/components/profile/connectors/use-account-usage.ts";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { connectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import {
  confirmedTarget,
  type ConnectorGuide,
  connectorGuideFromActivities,
  matchesGuideProvider,
  resolveConnectorGuidePrimaryAction,
} from "#src/services/connectors/guides/guide.ts";
import { connectorInChat } from "#src/services/connectors/policies/agent-rows.ts";
import { providerOfTool } from "#src/services/connectors/guides/tool-error.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import {
  allowOnDeviceAndInChat,
  chatActivationOf,
  startChatProviderAuthorization,
} from "#src/stores/chat/connectors/activation.ts";
import { refreshConnectorChoice } from "#src/stores/chat/connectors/choice.ts";
import { requestOpenChatConnectorsDrawer } from "#src/stores/chat/connectors/drawer.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { AppActivity, Message } from "#src/utils/chat/timeline/records.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import {
  changeAgentPolicy,
  isKnownToBeAllowed,
  letAgentUseConnector,
  refreshAgentConnectorPolicies,
} from "#src/stores/connectors/agent-policy.ts";
import { useConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { cancelConnecting, useConnecting } from "#src/stores/connectors/connecting.ts";
import { knownAgentConnectorSources } from "#src/stores/connectors/sources.ts";
import { isSameService, serviceLabel } from "#src/utils/connectors/known-services.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";

/** What may stand in the way then is decided for each agent. */
const AGENTS_OWN = new Set(["denied_by_agent_policy", "ambiguous_account", "not_connected"]);

type GuideCardProps = {
  message: Message;
  agentId: string;
  agentName: string;
  convId: string | null;
  /** Answers the agent in the user's name. */
  say: (text: string) => Promise<unknown>;
};

/** An agent couldn't use a service for a reason that the user can mend: says so, and offers the one step. */
export function ConnectorGuideCard(props: GuideCardProps) {
  const { message, convId } = props;
  const guide = connectorGuideFromActivities(message.activities ?? []);
  const hasWorkedSince = useChatStore(
    ({ messagesByConv }) => guide !== undefined && workedAfter(messagesByConv[convId ?? ""] ?? [], message.id, guide),
  );
  return guide && !hasWorkedSince ? <Guide {...props} /> : null;
}

const isSuccessWith = (provider: string) => (activity: AppActivity) => {
  const service = activity.kind === "tool" && activity.tool.status === "success" && providerOfTool(activity.tool);
  return Boolean(service) && isSameService(service || "", provider);
};

/** Whether an agent has used the service in a later answer. */
function workedAfter(messages: readonly Message[], messageId: string, { provider }: ConnectorGuide): boolean {
  const at = messages.findLastIndex(({ id }) => id === messageId);
  return messages.slice(at + 1).some(({ activities = [] }) => activities.some(isSuccessWith(provider)));
}

function Guide({ message, agentId, agentName, convId, say }: GuideCardProps) {
  const { t } = useTranslation(["connections", "common"]);
  const { openSettings } = useSettingsNav();
  const catalogue = useConnectorCatalogue();
  const choice = useChatStore(({ connectorOverridesByConv }) => connectorOverridesByConv[convId ?? ""]);
  const connecting = useConnecting(({ services }) => services);
  const [isAnswered, setAnswered] = useState(false);
  const isConnected = useConnectionStore(selectIsConnected);
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn);
  const [isAllowing, setAllowing] = useState(false);
  useSyncExternalStore(connectorFreshnessStore.subscribe, connectorFreshnessStore.getVersion);
  const status = connectorGuideFromActivities(message.activities ?? [])?.status;
  useEffect(() => {
    // It may have been allowed, or switched on, meanwhile.
    if (status && AGENTS_OWN.has(status)) void refreshAgentConnectorPolicies(agentId);
    if (status !== "denied_by_chat_override" || !convId || !isConnected) return;
    refreshConnectorChoice(agentId, convId).catch((error: unknown) =>
      console.warn("[connectors] what is on in a chat couldn't be read:", error),
    );
  }, [status, agentId, convId, isConnected]);
  const isOn = (provider: string) => choice?.some((one) => isSameService(one.provider, provider) && one.enabled);
  const providers = catalogue?.data ?? [];
  const { status: usageStatus, accounts } = useConnectorAccountUsage(
    providers.flatMap(({ connections }) => connections.map(({ id }) => id)).join(" "),
  );
  const ofAgent = (service: string, tool: string | undefined) => {
    const usage = usageStatus === "idle" ? undefined : { status: usageStatus, accounts };
    return connectorInChat(knownAgentConnectorSources(agentId), usage, { service, tool, choice });
  };
  const guide = connectorGuideFromActivities(message.activities ?? [], {
    providers,
    isOn,
    isAllowed: (provider, tool) => isKnownToBeAllowed(agentId, provider, tool),
    ofAgent,
  });
  if (!guide || isAnswered) return null;

  const provider = providers.find((one) => matchesGuideProvider(one, guide.provider));
  const isCustom = /^custom_(api|mcp):/.test(guide.provider);
  const service = isCustom
    ? t("guide.ownConnection")
    : redactConnectorSecretText(provider?.name ?? serviceLabel(guide.provider));
  const action = resolveConnectorGuidePrimaryAction(guide, provider);
  const progress = provider && connecting[provider.id];
  const isRunning = progress !== undefined && progress.step !== "failed";
  const names = {
    service,
    agent: agentName,
    account: redactConnectorSecretText(guide.accountAlias),
    device: deviceNameOf(deviceSn),
  };
  const { toolName, connectionId, requestedScopes } = guide;
  const inTheWay = ofAgent(guide.provider, toolName)?.inTheWay;
  /** The agent may use the service, but not this tool of it. */
  const isToolOff = action.type === "open_agent_policy" && inTheWay?.at === "tool";
  /** Those among which one is allowed. */
  const offered =
    ["allow_on_device", "choose_account"].includes(action.type) && inTheWay && "accounts" in inTheWay
      ? inTheWay.accounts
      : [];

  const allow = async (allowed: Promise<unknown>) => {
    setAllowing(true);
    await allowed.catch((cause: unknown) =>
      notify.error(changeFailureText(cause, t("guide.notAllowed")), { id: "agent-connectors", cause }),
    );
    setAllowing(false);
  };
  const allowAccount = async (id: string) => {
    const account = offered.find((one) => one.id === id);
    if (!provider || !account) return;
    if (action.type === "choose_account")
      return changeAgentPolicy(agentId, provider.id, { kind: "default_connection", connectionId: id });
    await allowOnDeviceAndInChat(provider, id, chatActivationOf(agentId, convId));
    // The card is gone by then.
    notify.success(t("guide.isOn", { account: accountLabel(account), device: names.device }));
  };
  const run = () => {
    if (action.type === "authorize" && provider) {
      startChatProviderAuthorization(provider, action.authorization, {
        activation: chatActivationOf(agentId, convId),
        ...(requestedScopes && { requestedScopes }),
      });
    } else if (action.type === "open_agent_policy") {
      void allow(letAgentUseConnector(agentId, provider?.id ?? guide.provider, toolName));
    } else if (offered[0]) {
      void allow(allowAccount(offered[0].id));
    } else if (action.type === "open_chat_drawer") {
      requestOpenChatConnectorsDrawer({ focusProviderId: provider?.id ?? guide.provider });
    } else if (action.type === "confirm_destructive") {
      const target = confirmedTarget(guide, provider);
      const prompt = target ? t("guide.confirmPromptWithTarget", { service, target }) : t("guide.confirmPrompt", names);
      void say(prompt).then(
        () => setAnswered(true),
        () => {},
      );
    } else
      openSettings("connectors", {
        connectorSource: "chat",
        connectorProvider: provider?.id ?? (isCustom ? guide.provider : undefined),
      });
  };
  const says =
    guide.status === "expired" && requestedScopes?.length
      ? "needsMore"
      : guide.status === "expired" && guide.accountAlias
        ? "expiredAccount"
        : action.type === "choose_account"
          ? action.type
          : isToolOff
            ? "tool_off"
            : guide.status;
  const does =
    action.type === "authorize"
      ? requestedScopes?.length
        ? "allowMore"
        : action.authorization.kind
      : action.type === "allow_on_device" && isOn(guide.provider) === false
        ? "allow_here"
        : isToolOff
          ? "allow_tool"
          : action.type;
  const label = does === "none" ? undefined : t(`guide.does.${does}`, names);
  const asks = JSON.stringify([does, guide.provider, toolName, connectionId, requestedScopes, deviceSn, offered]);
  return (
    <ChatCard testId="connector-guide" bodyClassName="flex flex-wrap items-center gap-x-3 gap-y-2 px-[15px] py-3">
      <Plug aria-hidden className="size-4 shrink-0 text-rest" strokeWidth={1.75} />
      <div className="min-w-40 flex-1 text-secondary">
        <p>{t(`guide.says.${says}`, names)}</p>
        {/* The press is about this very tool, which may be off while others are on. */}
        {["confirm_destructive", "open_agent_policy"].includes(action.type) && toolName && (
          <p className="font-mono text-footnote wrap-anywhere text-tertiary">
            <ForeignText>{redactConnectorSecretText(toolName)}</ForeignText>
          </p>
        )}
        {offered.length === 1 && offered[0] && (
          <p className="text-footnote wrap-anywhere text-tertiary">{accountLabel(offered[0])}</p>
        )}
        {isRunning && provider && (
          <p role="status" className="text-footnote text-tertiary">
            {stepText(provider, progress.step)}
          </p>
        )}
        {progress?.step === "failed" && (
          <p role="alert" className="text-footnote text-warning">
            {progress.told ?? t(`failed.${progress.reason}`)}
          </p>
        )}
      </div>
      {isRunning && provider ? (
        <Button variant="ghost" size="sm" onClick={() => void cancelConnecting(provider.id)}>
          {t("common:cancel")}
        </Button>
      ) : offered.length > 1 ? (
        <Dropdown
          placement="bottomRight"
          items={offered.map((account) => ({ key: account.id, label: accountLabel(account) }))}
          onSelect={(id) => void allow(allowAccount(id))}
        >
          <Button variant="outline" size="sm" busy={isAllowing}>
            {label}
          </Button>
        </Dropdown>
      ) : (
        label && (
          <AgreeButton variant="outline" size="sm" question={asks} busy={isAllowing} onClick={run}>
            {label}
          </AgreeButton>
        )
      )}
    </ChatCard>
  );
}
