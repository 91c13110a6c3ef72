import { InfoPanel, InfoRow, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useRentLife } from "#src/components/cloud-host/use-rent-life.ts";
import { readUnfinishedRents } from "#src/components/cloud-host/unfinished-rents.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { subscriptionPlanName } from "#src/services/billing/index.ts";
import { managedInventory } from "#src/services/cloud-hosts/calls.ts";
import { bindingOf, tellingDeviceName } from "#src/services/devices/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { type AccountOrder, isUnfinished } from "../credits/account-orders.ts";
import { readUnfinished } from "../credits/unfinished-orders.tsx";
import { useSettingsNav } from "../settings/use-settings-nav.ts";

const readOrders = async () =>
  (await Promise.all([readUnfinished(), readUnfinishedRents()])).flat().filter(isUnfinished);

/** The account's orders that could still be paid, or were paid and aren't there yet. */
export const useOpenOrders = () => useLoaded("open-orders", readOrders);

/** Afterwards nobody would have what they bring. */
export function OpenOrder({ order }: { order: AccountOrder }) {
  const { t } = useTranslation("profile");
  const { gotoSection } = useSettingsNav();
  const go = () => (order.isRent ? gotoSection("devices") : gotoSection("credits", { creditsView: "main" }));
  return (
    <ProfileSettingRow
      label={order.again((code) => subscriptionPlanName(code)).title}
      description={t(order.state === "unpaid" ? "account.deregister.unpaid" : "account.deregister.notThere")}
      actionLabel={t("account.deregister.order")}
      onAction={go}
    />
  );
}

/** What the account rents goes with it, whatever is paid. */
export function RentsThatEnd() {
  const { t } = useTranslation(["profile", "common"]);
  const lifeOf = useRentLife();
  const devices = useRelayStore((state) => state.devices);
  const { value: hosts = [], hasFailed, retry } = useLoaded("rents-that-end", () => managedInventory());
  const rented = hosts.filter(({ resourceStatus: status }) => !status.startsWith("destroy"));
  if (hasFailed)
    return (
      <InfoPanel>
        <ProfileSettingRow
          label={t("account.deregister.rentsUnread")}
          actionLabel={t("common:retry")}
          onAction={retry}
        />
      </InfoPanel>
    );
  if (!rented.length) return null;
  return (
    <div className="grid gap-2">
      <InfoPanel title={t("account.deregister.rents")}>
        {rented.map((host, at) => {
          const binding = bindingOf(devices, host.deviceSn);
          const name = (binding && tellingDeviceName(binding, devices)) || host.displayName || host.deviceSn;
          return (
            <InfoRow
              key={host.instanceId}
              label={<bdi>{name}</bdi>}
              value={lifeOf(host)}
              last={at === rented.length - 1}
            />
          );
        })}
      </InfoPanel>
      <p className="text-footnote text-warning">{t("account.deregister.rentsText")}</p>
    </div>
  );
}
