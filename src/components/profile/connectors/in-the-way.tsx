import { useState } from "react";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { connectorStatus } from "#src/services/connectors/index.ts";
import type { InTheWay } from "#src/services/connectors/policies/in-the-way.ts";
import type { AgentConnectorPolicyRow } from "#src/services/connectors/policies/rows.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { changeAgentPolicy, letAgentUseConnector } from "#src/stores/connectors/agent-policy.ts";
import { allowAccountOnDevice } from "#src/stores/connectors/usage.ts";
import { accountLabel } from "./account-state-line.tsx";

type Row = Pick<AgentConnectorPolicyRow, "id" | "name" | "provider">;

/** What keeps an agent from a service, in the same words wherever it stands. A chat's own switch says so itself. */
export function useWordsInTheWay() {
  const { t } = useTranslation("connections");
  const device = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  return ({ at }: InTheWay, { provider }: Row): string | undefined => {
    if (at === "chat" || at === "tool") return undefined;
    if (at === "unknown") return t("usage.unknown", { device });
    if (at !== "signIn") return t(`inTheWay.${at}`, { device });
    const hadAccount = provider.connections.some((one) => connectorStatus(one) !== "revoked");
    return t(hadAccount ? "account.signedOut" : "inTheWay.missing");
  };
}

/** Sets the switch that is in the way, and no other. Of several accounts the user says which. */
export function AllowButton({ agentId, row, inTheWay }: { agentId: string; row: Row; inTheWay: InTheWay }) {
  const { t } = useTranslation(["connections", "common"]);
  const [isChanging, setChanging] = useState(false);
  const { at } = inTheWay;
  if (at !== "device" && at !== "account" && at !== "agent") return null;
  const change = async (work: Promise<void>) => {
    setChanging(true);
    await work.catch((cause: unknown) => notify.error(t("sheet.notChanged"), { id: "chat-connectors", cause }));
    setChanging(false);
  };
  const accounts = "accounts" in inTheWay ? inTheWay.accounts : [];
  const allow = (id: string) =>
    at === "device"
      ? allowAccountOnDevice(id)
      : changeAgentPolicy(agentId, row.id, { kind: "default_connection", connectionId: id });
  const [only] = accounts;
  const action = t(at === "account" ? "inTheWay.choose" : "sheet.allow");
  const look = { variant: "outline", size: "sm", busy: isChanging } as const;
  if (at === "account" || accounts.length > 1)
    return (
      <Dropdown
        placement="bottomRight"
        items={accounts.map((one) => ({ key: one.id, label: accountLabel(one) }))}
        onSelect={(id) => void change(allow(id))}
      >
        <Button {...look} aria-label={t("common:actionOn", { action, name: row.name })}>
          {action}
        </Button>
      </Dropdown>
    );
  return (
    <AgreeButton
      {...look}
      question={`${at} ${only?.id}`}
      aria-label={t("common:actionOn", { action, name: only ? accountLabel(only) : row.name })}
      onClick={() => void change(only ? allow(only.id) : letAgentUseConnector(agentId, row.id))}
    >
      {action}
    </AgreeButton>
  );
}
