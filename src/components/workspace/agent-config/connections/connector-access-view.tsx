import { ChevronDown, ChevronRight, Plug } from "lucide-react";
import { useState } from "react";
import { accountLabel } from "#src/components/profile/connectors/account-state-line.tsx";
import { ConnectorBrandIcon } from "#src/components/profile/connectors/brand-icon.tsx";
import { ConnectingAction, ConnectingStatus } from "#src/components/profile/connectors/connecting-status.tsx";
import { AllowButton, useWordsInTheWay } from "#src/components/profile/connectors/in-the-way.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/agent.ts";
import "#src/i18n/connections.ts";
import { deriveConnectorProviderAccountState } from "#src/services/connectors/account-state.ts";
import type { ConnectorOfAgent } from "#src/services/connectors/policies/agent-rows.ts";
import { providersWithActiveDataAccess } from "#src/services/local-server/domains/auth-providers.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { changeAgentPolicy, type PolicyIntent } from "#src/stores/connectors/agent-policy.ts";
import { connectAccount, useConnecting } from "#src/stores/connectors/connecting.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import type { AgentConnectors } from "./use-agent-connectors.ts";

const NONE: ReadonlySet<string> = new Set();
const NOT_CHOSEN = "none of them";

type ConnectorAccessViewProps = {
  agent: Agent;
  connectors: AgentConnectors;
  /** Leads to where services are connected. */
  onConnect: () => void;
};

/** What the agent may use in the user's name. */
export function ConnectorAccessView({ agent, connectors, onConnect }: ConnectorAccessViewProps) {
  const { t } = useTranslation("agent");
  const { rows, hasPool, isLoading, hasFailed, isKnown, isWritable, retry } = connectors;
  const isUncertain = !isLoading && !isWritable;
  const client = useStandingLocalServerClient();
  const { value: withDataAccess = NONE } = useLoaded(`data access of ${client?.deviceSn} ${agent.id}`, async () =>
    client ? providersWithActiveDataAccess(await client.getUnifiedAuthProviders(agent.id)) : NONE,
  );
  return (
    <AgentPage title={t("nav.connector-access")} intro={t("access.intro", { name: agent.name })}>
      {isUncertain && rows.length > 0 && (
        <p role="status" className="mb-4 flex items-baseline gap-3 text-footnote text-secondary">
          {t(isKnown ? "access.old" : "access.unknown", { name: agent.name })}
          <Button variant="link" size="auto" className="text-footnote" onClick={retry}>
            {t("access.retry")}
          </Button>
        </p>
      )}
      {isLoading ? (
        <SkeletonText lines={5} />
      ) : hasFailed ? (
        <DataUnavailableState availability="error" onAction={retry} />
      ) : rows.length === 0 ? (
        <EmptyState
          icon={Plug}
          title={t("access.none")}
          description={t("access.noneNote", { name: agent.name })}
          action={
            <Button variant="outline" size="sm" onClick={onConnect}>
              {t("access.connect")}
            </Button>
          }
        />
      ) : (
        <InfoPanel>
          {rows.map((row) => (
            <ConnectorRow
              key={row.id}
              agentId={agent.id}
              row={row}
              hasPool={hasPool}
              isKnown={isKnown}
              isWritable={isWritable}
              withDataAccess={withDataAccess}
            />
          ))}
        </InfoPanel>
      )}
    </AgentPage>
  );
}

/** "list_events" as people write it. */
const readable = (name: string) => {
  const words = name.replaceAll(/[_-]+/g, " ").trim();
  return words.charAt(0).toLocaleUpperCase() + words.slice(1);
};

type ConnectorRowProps = {
  agentId: string;
  row: ConnectorOfAgent;
  hasPool: boolean;
  isKnown: boolean;
  isWritable: boolean;
  /** What the agent can read already, because a messenger was connected so. */
  withDataAccess: ReadonlySet<string>;
};

function ConnectorRow({ agentId, row, hasPool, isKnown, isWritable, withDataAccess }: ConnectorRowProps) {
  const { t } = useTranslation(["agent", "connections"]);
  const [isUnfolded, setUnfolded] = useState(false);
  /** What is being changed: tools, or the row itself. Each change waits for those before it. */
  const [changing, setChanging] = useState<readonly string[]>([]);
  const connecting = useConnecting(({ services }) => services[row.providerId]);
  const words = useWordsInTheWay();
  const { provider, name, tools, policy, activeConnections, selectedConnection, defaultPolicyDisabledTools } = row;
  const off = policy?.disabled_tools ?? defaultPolicyDisabledTools;
  const allowed = tools.filter((tool) => !off.includes(tool.name)).length;
  const change = async (what: string, intent: PolicyIntent) => {
    setChanging((before) => [...before, what]);
    await changeAgentPolicy(agentId, row.id, intent).catch((cause: unknown) =>
      notify.error(changeFailureText(cause, t("access.notChanged")), { id: "agent-connections", cause }),
    );
    setChanging((before) => before.toSpliced(before.indexOf(what), 1));
  };
  // The account that was chosen may be gone, and another one is there instead.
  const isChoice = activeConnections.length > (selectedConnection ? 1 : 0);
  // What was decided for the agent may not be known yet.
  const inTheWay = isKnown || row.inTheWay?.at !== "agent" ? row.inTheWay : undefined;
  const needsAccount = inTheWay?.at === "signIn";
  const renewal = needsAccount ? deriveConnectorProviderAccountState(provider).primaryAuthorization : undefined;
  const isUnchosen = !selectedConnection && (!hasPool || inTheWay?.at === "account");
  const Chevron = isUnfolded ? ChevronDown : ChevronRight;
  const second = connecting ? (
    <ConnectingStatus provider={provider} connecting={connecting} />
  ) : inTheWay ? (
    <span className={cn(needsAccount && "text-error")}>{words(inTheWay, row)}</span>
  ) : tools.length > 0 ? (
    t("access.tools", { count: tools.length, allowed })
  ) : (
    t("access.own")
  );
  const canUnfold = tools.length > 0 && row.active && inTheWay?.at !== "device";
  const readsByMessenger = !row.enabled && withDataAccess.has(row.providerId.toLowerCase());
  return (
    <div className="border-b border-line py-2.5 last:border-b-0">
      <div className="flex min-h-11 flex-wrap items-center gap-x-3.5 gap-y-2">
        <ConnectorBrandIcon providerId={provider.id} name={name} />
        <div className="min-w-30 flex-1">
          <div className="truncate text-small font-medium" title={name}>
            <bdi>{name}</bdi>
          </div>
          {canUnfold ? (
            <button
              type="button"
              aria-expanded={isUnfolded}
              className="flex cursor-pointer items-center gap-1.5 rounded-sm text-left text-footnote text-tertiary hover:text-primary"
              onClick={() => setUnfolded(!isUnfolded)}
            >
              <span className="sr-only">{t("access.unfold", { service: name })}: </span>
              {second}
              <Chevron aria-hidden className="size-3.5 shrink-0" />
            </button>
          ) : (
            <div className="text-footnote text-tertiary">{second}</div>
          )}
          {readsByMessenger && <div className="text-footnote text-secondary">{t("access.byMessenger")}</div>}
        </div>
        <div className="ml-auto flex items-center gap-3.5">
          {isChoice && (
            <Select
              ariaLabel={t("access.account", { service: name })}
              className="w-42"
              value={selectedConnection?.id ?? (isUnchosen ? NOT_CHOSEN : "")}
              options={[
                ...(isUnchosen ? [{ value: NOT_CHOSEN, label: t("connections:inTheWay.choose"), disabled: true }] : []),
                ...(hasPool ? [{ value: "", label: t("access.allAccounts") }] : []),
                ...activeConnections.map((one) => ({ value: one.id, label: accountLabel(one) })),
              ]}
              disabled={!isWritable || changing.includes("")}
              onChange={(id) => void change("", { kind: "default_connection", connectionId: id || undefined })}
            />
          )}
          {connecting ? (
            <ConnectingAction provider={provider} connecting={connecting} />
          ) : renewal ? (
            <Button variant="outline" size="sm" onClick={() => connectAccount(provider, renewal)}>
              {t("access.signIn")}
            </Button>
          ) : inTheWay?.at === "device" ? (
            <AllowButton agentId={agentId} row={row} inTheWay={inTheWay} />
          ) : (
            isKnown && (
              <Switch
                ariaLabel={t("access.switch", { service: name })}
                checked={row.enabled}
                disabled={!isWritable || !row.active}
                loading={changing.includes("")}
                onCheckedChange={(enabled) => void change("", { kind: "enabled", enabled })}
              />
            )
          )}
        </div>
      </div>
      {canUnfold && isUnfolded && (
        <ul className="mt-1.5 pl-13.5">
          {tools.map((tool) => (
            <li key={tool.name} className="flex min-h-9 items-center gap-3.5 text-small text-secondary">
              <span className="min-w-0 flex-1 wrap-anywhere">{readable(tool.displayName)}</span>
              {isKnown && (
                <Switch
                  ariaLabel={t("access.tool", { tool: readable(tool.displayName), service: name })}
                  checked={row.enabled && !off.includes(tool.name)}
                  disabled={!isWritable || !row.enabled}
                  loading={changing.includes(tool.name)}
                  onCheckedChange={(enabled) => void change(tool.name, { kind: "tool", toolName: tool.name, enabled })}
                />
              )}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
