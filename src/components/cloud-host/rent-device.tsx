import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { type Purchase, PurchaseDialog } from "#src/components/payments/purchase-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { usePurchaseRun } from "#src/hooks/payments/use-purchase-run.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import { RentalRun } from "#src/stores/cloud-hosts/rental-run.ts";
import { ProgressCard } from "./progress-card.tsx";
import { RedeemCode } from "./redeem-code.tsx";
import { RentedDevices } from "./rented-devices.tsx";
import { rentPurchase } from "./rental-purchases.ts";

type RentProps = {
  /** The device is there, and the page is connected to it. */
  onConnected: (deviceSn: string) => void;
  /** Only what runs already, without anything new to rent. */
  isList?: boolean;
  /** The page goes on to the workspace, with the new device or a renewed one. */
  leadsOn?: boolean;
  /** The user has come to type a code. */
  beginsWithCode?: boolean;
};

/** Renting a device in the cloud, from the choice to the first connection. What was begun anywhere goes on here. */
export function RentDevice({ onConnected, isList = false, leadsOn = false, beginsWithCode = false }: RentProps) {
  const { t } = useTranslation(["rental", "common"]);
  const run = usePurchaseRun(() => new RentalRun(onConnected, leadsOn), true);
  const { products, hosts, arrival, unbound, refunded, connected, busy, error } = useStore(run.store);
  const [purchase, setPurchase] = useState<Purchase>();
  const [hasCode, setHasCode] = useState(beginsWithCode);
  const again = () => void run.retry();
  useEffect(() => run.watchPayment(purchase !== undefined), [run, purchase]);
  const dialog = (
    <PurchaseDialog
      // Once something is paid, the steps tell more than the dialog.
      purchase={arrival ? undefined : purchase}
      onDone={again}
      onClose={() => {
        setPurchase(undefined);
        again();
      }}
    />
  );
  if (connected) return <p className="text-small">{t("connected")}</p>;
  if (arrival) {
    return (
      <section className="grid justify-items-start gap-4">
        <div className="grid gap-1">
          <h3 className="text-title font-semibold">{t("progress.title")}</h3>
          <p role="status" className="text-small text-secondary">
            {t(arrival.failed ? "progress.failed" : arrival.host ? "progress.text" : "progress.paidText")}
          </p>
        </div>
        <ProgressCard step={arrival.step} failed={arrival.failed} />
        {arrival.failed && (
          <Button busy={busy} onClick={() => void run.again()}>
            {t("common:retry")}
          </Button>
        )}
        {dialog}
      </section>
    );
  }
  if (!products || !hosts) {
    if (isList) return null;
    return error === undefined ? (
      <SkeletonText />
    ) : (
      <DataUnavailableState availability="failed" message={t("failed")} onAction={again} />
    );
  }
  // Each product once; who takes the money is chosen later.
  const offers = products.filter(({ code }, at) => products.findIndex((one) => one.code === code) === at);
  return (
    <div className="grid gap-6">
      <RentedDevices
        hosts={hosts}
        products={products}
        onBuy={setPurchase}
        unbound={unbound}
        onAdd={(host) => void run.add(host)}
      />
      {refunded && (
        <p role="status" className="text-small text-warning">
          {t("refunded", { amount: paymentMoney(refunded.amount, refunded.currency) })}
        </p>
      )}
      {!isList && (
        <>
          <p className="text-small text-secondary">{t("intro")}</p>
          <InfoPanel>
            {offers.map((product) => (
              <div
                key={product.code}
                className="flex min-h-15 items-center gap-4 border-b border-line py-2.5 last:border-b-0"
              >
                <div className="min-w-0 flex-1">
                  <div className="text-small font-medium">{product.title}</div>
                  <div className="text-footnote text-secondary">
                    {t("facts", { storage: product.storageGB, memory: product.memoryGB })}
                  </div>
                </div>
                <span className="text-small tabular-nums">
                  {t("perMonth", { price: paymentMoney(product.amount, product.currency) })}
                </span>
                <Button
                  size="sm"
                  variant="outline"
                  aria-label={t("rentNamed", { device: product.title })}
                  onClick={() => setPurchase(rentPurchase(product, products))}
                >
                  {t("rent")}
                </Button>
              </div>
            ))}
          </InfoPanel>
          {hasCode ? (
            <RedeemCode onRedeemed={(instanceId) => void (instanceId ? run.add({ instanceId }) : run.retry())} />
          ) : (
            <Button variant="ghost" className="-ml-4 justify-self-start" onClick={() => setHasCode(true)}>
              {t("haveCode")}
            </Button>
          )}
        </>
      )}
      {dialog}
    </div>
  );
}
