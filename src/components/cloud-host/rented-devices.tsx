import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/rental.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { fetchPayPalCloudHostConversionEnabled } from "#src/services/cloud-hosts/calls.ts";
import { type CloudHostProduct, type ManagedCloudHost, renewalProduct } from "#src/services/cloud-hosts/records.ts";
import { bindingOf, tellingDeviceName } from "#src/services/devices/index.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { Renewal } from "#src/stores/cloud-hosts/rental-run.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { changePurchase, conversionPurchase, rentPurchase } from "./rental-purchases.ts";
import { useHostNotices } from "./use-host-notices.ts";
import { useRentLife } from "./use-rent-life.ts";

type RentedProps = {
  hosts: readonly ManagedCloudHost[];
  renewals: readonly Renewal[];
  busy: boolean;
  /** Asks for a month again that was paid and didn't begin. */
  onRecover: (renewal: Renewal) => void;
  products: CloudHostProduct[];
  onBuy: (purchase: Purchase) => void;
  /** Those that the account doesn't have among its devices. */
  unbound: readonly string[];
  onAdd: (host: ManagedCloudHost) => void;
};

const BEING_MADE = ["provisioning", "starting"];

/** Whether its money goes back. */
const isBack = ({ order }: Renewal): boolean => order.refunded || order.refundPending;

/** What the account rents: until when, and what can be done about it. */
export function RentedDevices({ hosts, products, renewals, unbound, busy, onBuy, onAdd, onRecover }: RentedProps) {
  const { t } = useTranslation(["rental", "common"]);
  const lifeOf = useRentLife();
  const noticeOf = useHostNotices(hosts);
  const devices = useRelayStore((state) => state.devices);
  const { value: mayConvert } = useLoaded("paypal-rents", () => fetchPayPalCloudHostConversionEnabled());
  const shown = hosts.filter(({ resourceStatus: status }) => status !== "destroyed");
  if (!shown.length) return null;
  /** What the user calls it, where that tells more than the product. */
  const ownName = ({ deviceSn, displayName }: ManagedCloudHost) => {
    const binding = bindingOf(devices, deviceSn);
    const name = binding && tellingDeviceName(binding, devices);
    return name && !displayName.startsWith(name) ? name : "";
  };
  const renewalText = (renewal: Renewal) => {
    const { state, order } = renewal;
    if (state !== "failed") return t(state === "restoring" ? "renewal.restoring" : "renewal.pending");
    const amount = paymentMoney(order.amount, order.currency);
    return isBack(renewal) ? t("renewal.refunded", { amount }) : t("renewal.failed");
  };
  return (
    <InfoPanel title={t("yours")}>
      {shown.map((host) => {
        const product = renewalProduct(host, products);
        // PayPal takes no change of a device.
        const larger = products.filter(
          ({ code, amount, storageGB, provider }) =>
            provider !== "paypal" &&
            code !== host.productCode &&
            (product ? amount > product.amount : storageGB > host.storageGB),
        );
        const withPaypal =
          mayConvert && host.canConvert
            ? products.find(({ code, provider }) => code === host.productCode && provider === "paypal")
            : undefined;
        const device = host.displayName || host.deviceSn;
        const named = ownName(host) || device;
        const isMade = !BEING_MADE.includes(host.resourceStatus);
        const renewal = renewals.find((one) => one.host.instanceId === host.instanceId);
        // What was paid and didn't begin is still owed, so it isn't sold again.
        const isOwed = renewal !== undefined && !isBack(renewal);
        const notice = isOwed ? undefined : noticeOf(host, named);
        return (
          <div
            key={host.instanceId}
            className="flex min-h-15 items-center gap-2 border-b border-line py-2.5 last:border-b-0"
          >
            <div className="min-w-0 flex-1">
              <div className="text-small font-medium">{device}</div>
              {ownName(host) && <bdi className="block truncate text-footnote text-secondary">{ownName(host)}</bdi>}
              <div className="text-footnote text-secondary">{lifeOf(host)}</div>
              {renewal && (
                <div
                  role="status"
                  className={renewal.state === "failed" ? "text-footnote text-warning" : "text-footnote text-secondary"}
                >
                  {renewalText(renewal)}
                </div>
              )}
              {notice && <div className="text-footnote text-warning">{notice}</div>}
            </div>
            {isOwed && renewal.state === "failed" && (
              <Button size="sm" variant="outline" busy={busy} onClick={() => onRecover(renewal)}>
                {t("common:retry")}
              </Button>
            )}
            {unbound.includes(host.instanceId) && (
              <Button
                size="sm"
                variant="outline"
                busy={busy}
                aria-label={t("addNamed", { device: named })}
                onClick={() => onAdd(host)}
              >
                {t("addAgain")}
              </Button>
            )}
            {host.canUpgrade && !isOwed && larger.length > 0 && (
              <ChangeButton
                larger={larger}
                label={t("changeNamed", { device: named })}
                onChoose={(chosen) => onBuy(changePurchase(chosen, host))}
              />
            )}
            {withPaypal && !isOwed && (
              <Button
                size="sm"
                variant="ghost"
                aria-label={t("convertNamed", { device: named })}
                onClick={() => onBuy(conversionPurchase(withPaypal, host))}
              >
                {t("convert")}
              </Button>
            )}
            {host.canRenew && isMade && !isOwed && product && (
              <Button
                size="sm"
                variant="outline"
                aria-label={t("renewNamed", { device: named })}
                onClick={() => onBuy(rentPurchase(product, products, host, ownName(host)))}
              >
                {t("renew")}
              </Button>
            )}
          </div>
        );
      })}
    </InfoPanel>
  );
}

type ChangeProps = { larger: CloudHostProduct[]; label: string; onChoose: (product: CloudHostProduct) => void };

/** Leads to a larger device; of several the user chooses one. */
function ChangeButton({ larger, label, onChoose }: ChangeProps) {
  const { t } = useTranslation("rental");
  const [only, ...others] = larger;
  const button = (
    <Button size="sm" variant="ghost" aria-label={label} {...(!others.length && { onClick: () => onChoose(only!) })}>
      {t("change")}
    </Button>
  );
  if (!others.length) return button;
  return (
    <Dropdown
      placement="bottomRight"
      items={larger.map(({ code, title, amount, currency }) => ({
        key: code,
        label: title,
        description: t("perMonth", { price: paymentMoney(amount, currency) }),
      }))}
      onSelect={(key) => onChoose(larger.find(({ code }) => code === key)!)}
    >
      {button}
    </Dropdown>
  );
}
