import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { connectorStatus, type ConnectorAccount } from "#src/services/connectors/index.ts";
import type { AccountUsage } from "./use-account-usage.ts";

type Props = { account: ConnectorAccount; label: string; usage: AccountUsage };

/** Whether the agents of this device may use the account. Nothing stands here where the device can't tell. */
export function ConnectorAccountUsageControl({ account, label, usage }: Props) {
  const { t } = useTranslation("connections");
  const known = Object.hasOwn(usage.accounts, account.id) ? usage.accounts[account.id] : undefined;
  if (usage.status === "legacy" || known?.provider_id !== account.provider_id) return null;
  const isActive = connectorStatus(account) === "active";
  return (
    <Switch
      ariaLabel={t("usage.label", { account: label })}
      testId={`connector-account-usage-${account.id}`}
      checked={known.enabled}
      loading={usage.pending[account.id] ?? false}
      // What needs a new sign-in can be switched off, but not on.
      disabled={usage.status !== "ready" || (!isActive && !known.enabled)}
      onCheckedChange={(enabled) => usage.setEnabled(account.id, enabled)}
    />
  );
}
