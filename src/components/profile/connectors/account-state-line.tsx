import { TriangleAlert } from "lucide-react";
import { useTranslation } from "#src/i18n/connections.ts";
import { connectorStatus, isKnownState, type ConnectorAccount } from "#src/services/connectors/index.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { dateText } from "#src/utils/formats.ts";
import { dayText } from "#src/utils/moment-text.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

/** How the account is called. */
export const accountLabel = ({ account_display_name, account_alias, id }: ConnectorAccount): string =>
  redactConnectorSecretText(account_display_name || account_alias || id);

function since(updatedAt: string | undefined): string | undefined {
  const time = Date.parse(updatedAt ?? "");
  if (Number.isNaN(time)) return undefined;
  // The same weekday a week ago would read as today.
  return time >= startOfDay(Date.now(), -6) ? dateText(time, { weekday: "long" }) : dayText(time);
}

type Props = {
  account: ConnectorAccount;
  hasFailed: boolean;
  /** The name stands above already. */
  isNamed?: boolean;
};

/** Whose account it is, and what is wrong with it. */
export function AccountStateLine({ account, hasFailed, isNamed = false }: Props) {
  const { t } = useTranslation("connections");
  const state = connectorStatus(account);
  const told = (trouble: string) => (isNamed ? trouble : `\u2068${accountLabel(account)}\u2069 · ${trouble}`);
  if (hasFailed) return <Warning>{told(t("usage.failed"))}</Warning>;
  // Of a state that nobody here knows there is nothing to tell.
  if (state === "active" || !isKnownState(state)) return <>{accountLabel(account)}</>;
  if (state === "revoked") return <>{t("account.revoked", { account: accountLabel(account) })}</>;
  const day = since(account.updated_at);
  return <Warning>{told(day ? t("account.signedOutSince", { day }) : t("account.signedOut"))}</Warning>;
}

const Warning = ({ children }: { children: string }) => (
  <span className="flex items-start gap-1.5 text-warning">
    <TriangleAlert aria-hidden className="mt-[3px] size-3.5 shrink-0" />
    {children}
  </span>
);
