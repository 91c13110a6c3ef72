import { useEffect, useEffectEvent } from "react";
import { useStore } from "zustand";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { usePurchaseRun } from "#src/hooks/payments/use-purchase-run.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { useTranslation } from "#src/i18n/payments.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { SubscriptionSelection } from "#src/services/payments/subscription-orders.ts";
import { isQuoteOver, type SubscriptionUpgrade } from "#src/services/payments/subscription-upgrades.ts";
import { isOrderOver } from "#src/stores/payments/provider-run.ts";
import { UpgradeRun } from "#src/stores/payments/upgrade-run.ts";
import { paymentFailure } from "./failure-text.ts";
import { PaymentProviderIcon } from "./payment-provider-icon.tsx";
import { PaymentTerms } from "./payment-terms.tsx";
import { ScanPaymentCheckoutView, Tell } from "./scan-payment-checkout-view.tsx";
import { CheckoutSuccessIcon, useCheckoutCelebration } from "./success-icon.tsx";

export type UpgradePurchase = {
  title: string;
  details?: string;
  selection: SubscriptionSelection;
  /** The very upgrade that is taken up again. */
  quoteId?: string;
  nameOf: (plan: string) => string;
};

type DialogProps = { purchase: UpgradePurchase; open: boolean; onClose: () => void; onPaid: () => void };

/** Moves a running plan to a larger one. Each purchase needs a `key` of its own. */
export function UpgradeDialog({ purchase, open, onClose, onPaid }: DialogProps) {
  const { t } = useTranslation(["payments", "common"]);
  const run = usePurchaseRun(() => new UpgradeRun(purchase.selection, onPaid, purchase.quoteId), open);
  const { quote, cardSession, busy, error, invalidated } = useStore(run.store);
  // A price runs out while somebody looks at it.
  useNow(1000, open && quote?.state === "quoted");
  const isPaid = quote?.state === "paid";
  const celebrates = useCheckoutCelebration(quote?.id, isPaid, isPaid && quote.amount > 0);
  const gone = useEffectEvent(onClose);
  useEffect(() => {
    if (invalidated) gone();
  }, [invalidated]);
  // An upgrade that waits for the user comes first.
  const isOther = quote !== undefined && quote.planCode !== purchase.selection.planCode;
  return (
    <ScanPaymentCheckoutView
      low
      held={busy && quote !== undefined}
      open={open}
      onClose={onClose}
      title={isOther ? t("upgradeTo", { plan: purchase.nameOf(quote.planCode) }) : purchase.title}
      subtitle={isOther ? undefined : purchase.details}
    >
      {stage()}
      {error !== undefined && (
        <div className="grid justify-items-center gap-2">
          <Tell tone="error">{t(`error.${paymentFailure(error)}`)}</Tell>
          {!quote && (
            <Button variant="outline" busy={busy} onClick={() => void run.retry()}>
              {t("common:retry")}
            </Button>
          )}
        </div>
      )}
    </ScanPaymentCheckoutView>
  );

  function stage() {
    if (!quote) return busy ? <SkeletonText lines={4} className="w-80" /> : null;
    if (isPaid) {
      return (
        <>
          <CheckoutSuccessIcon celebrating={celebrates} />
          <Tell text={t("doneText")}>{t("done")}</Tell>
          <Button onClick={onClose}>{t("close")}</Button>
        </>
      );
    }
    if (isQuoteOver(quote) || isOrderOver(quote)) {
      const text =
        quote.state === "canceled" ? "upgrade.canceled" : quote.state === "failed" ? "upgrade.failed" : "upgrade.over";
      return (
        <>
          <Tell>{t(text)}</Tell>
          <Button busy={busy} onClick={() => void run.retry()}>
            {t("newPrice")}
          </Button>
        </>
      );
    }
    if (quote.state === "pending" && !quote.paymentUrl) {
      return (
        <>
          <Tell text={t("provider.confirming")}>{t("paid")}</Tell>
          <Button variant="outline" onClick={onClose}>
            {t("close")}
          </Button>
        </>
      );
    }
    return (
      <>
        <Facts quote={quote} name={purchase.nameOf(quote.planCode)} />
        {quote.state === "pending" ? (
          <>
            <Tell>{t(quote.provider === "paypal" ? "provider.waits" : "upgrade.asks")}</Tell>
            <div className="flex gap-2">
              <Button variant="ghost" disabled={busy} onClick={() => void run.cancel()}>
                {t("cancelOrder")}
              </Button>
              <Button busy={busy} onClick={() => void run.pay(quote)}>
                {t("provider.open")}
              </Button>
            </div>
          </>
        ) : (
          offer(quote)
        )}
      </>
    );
  }

  function offer(seen: SubscriptionUpgrade) {
    const money = (amount: number) => paymentMoney(amount, seen.currency);
    const needsCard = seen.provider === "stripe" && seen.amount > 0;
    const label =
      seen.amount === 0
        ? t("upgrade.confirm")
        : t(seen.provider === "paypal" ? "upgrade.payPaypal" : "upgrade.pay", { amount: money(seen.amount) });
    return (
      <>
        {needsCard && (
          <UpgradePaymentMethod
            payment={seen}
            busy={busy}
            updating={cardSession !== undefined}
            change={() => void run.changeCard()}
            stop={run.stopCardChange}
          />
        )}
        <AgreeButton
          question={[seen.amount, seen.price, seen.credit, seen.currency, seen.paymentMethod?.reference].join()}
          busy={busy}
          disabled={needsCard && (!seen.paymentMethod || cardSession !== undefined)}
          onClick={() => void run.pay(seen)}
        >
          {label}
        </AgreeButton>
        <div className="grid gap-0.5">
          <p className="text-footnote text-secondary">
            {t(seen.renewalEnabled === false ? "upgrade.ends" : "upgrade.renews", { price: money(seen.price) })}
          </p>
          <PaymentTerms />
        </div>
      </>
    );
  }
}

function Facts({ quote, name }: { quote: SubscriptionUpgrade; name: string }) {
  const { t } = useTranslation("payments");
  const money = (amount: number) => paymentMoney(amount, quote.currency);
  const rows = [
    [name, money(quote.price)],
    ...(quote.credit ? [[t("upgrade.credit"), `−${money(quote.credit)}`]] : []),
  ];
  return (
    <dl className="grid w-full grid-cols-[1fr_auto] gap-y-1.5 text-left tabular-nums">
      {rows.map(([label, amount]) => (
        <div key={label} className="contents">
          <dt>{label}</dt>
          <dd className="text-right text-primary">{amount}</dd>
        </div>
      ))}
      <div className="col-span-2 mt-1 flex items-baseline justify-between border-t border-line pt-2.5 text-primary">
        <dt className="font-medium">{t("upgrade.due")}</dt>
        <dd className="text-page font-semibold">{money(quote.amount)}</dd>
      </div>
    </dl>
  );
}

type MethodProps = {
  payment: SubscriptionUpgrade;
  busy: boolean;
  /** The user enters another card in the browser. */
  updating: boolean;
  change: () => void;
  stop: () => void;
};

/** The card that is charged, and the way to another one before that happens. */
function UpgradePaymentMethod({
  payment: { paymentMethod: card, paymentMethodStatus: status },
  busy,
  updating,
  change,
  stop,
}: MethodProps) {
  const { t } = useTranslation("payments");
  const brand = card?.brand.replace(/^./u, (first) => first.toUpperCase()) || t("provider.stripe");
  const missing = status === "missing" ? "upgrade.noCard" : "upgrade.cardUnavailable";
  return (
    <div className="grid w-full gap-1 text-left">
      <div className="flex min-h-9 items-center gap-2 [&>svg]:size-4">
        <PaymentProviderIcon provider="stripe" />
        <span className="min-w-0 flex-1 text-primary">
          {card ? t("upgrade.card", { brand, last4: card.last4 }) : t(missing)}
        </span>
        <Button variant="ghost" size="sm" className="-mr-3" disabled={busy} onClick={updating ? stop : change}>
          {t(updating ? "upgrade.stopChange" : card ? "upgrade.change" : "upgrade.add")}
        </Button>
      </div>
      {updating && <Tell>{t("upgrade.changing")}</Tell>}
    </div>
  );
}
