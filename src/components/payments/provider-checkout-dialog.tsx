import { useEffect, useEffectEvent } from "react";
import { useStore } from "zustand";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { usePurchaseRun } from "#src/hooks/payments/use-purchase-run.ts";
import { useTranslation } from "#src/i18n/payments.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { OrderDesk, ProviderOrder } from "#src/services/payments/provider-order.ts";
import type { Agreed } from "#src/stores/payments/checkout-run.ts";
import { isAgreed, isOrderOver, ProviderRun } from "#src/stores/payments/provider-run.ts";
import { paymentFailure } from "./failure-text.ts";
import { PaymentProviderIcon } from "./payment-provider-icon.tsx";
import { PaymentTerms } from "./payment-terms.tsx";
import { Amount, ScanPaymentCheckoutView, Tell } from "./scan-payment-checkout-view.tsx";
import { CheckoutSuccessIcon, useCheckoutCelebration } from "./success-icon.tsx";

export type ProviderPurchase = {
  title: string;
  details?: string;
  agreed: Agreed;
  desk: OrderDesk;
  /** The very order that is taken up again. */
  order?: ProviderOrder;
};

export type ProviderDialogProps = {
  purchase: ProviderPurchase;
  open: boolean;
  onClose: () => void;
  onPaid: (order: ProviderOrder) => void;
  /** Asks for another price when the one that was agreed to doesn't hold any more. */
  onNewPrice?: () => void;
};

/** Buys something that is paid on a provider's page in the browser. Each purchase needs a `key` of its own. */
export function ProviderCheckoutDialog({ purchase, open, onClose, onPaid, onNewPrice }: ProviderDialogProps) {
  const { t } = useTranslation(["payments", "common"]);
  const run = usePurchaseRun(() => new ProviderRun(purchase.desk, purchase.agreed, onPaid, purchase.order), open);
  const { order, other, offersPaypal, isOpened, agreed, busy, error, invalidated } = useStore(run.store);
  const isPaid = order?.state === "paid";
  const celebrates = useCheckoutCelebration(order?.id, isPaid, isPaid && order.amount > 0);
  const gone = useEffectEvent(onClose);
  useEffect(() => {
    if (invalidated) gone();
  }, [invalidated]);
  const money = ({ amount, currency }: Agreed) => paymentMoney(amount, currency);
  const failure = error === undefined ? undefined : paymentFailure(error);
  const needsPrice = failure === "priceChanged" && onNewPrice;
  // Nobody should take an earlier order for what was chosen now.
  const isOther = order !== undefined && !purchase.desk.fits(order);
  const mayCancel = (order?.state === "pending" && !order.confirming) || (!order && other && !other.confirming);
  return (
    <ScanPaymentCheckoutView
      low
      open={open}
      onClose={onClose}
      title={isOther ? t("earlierOrder") : purchase.title}
      subtitle={isOther ? undefined : purchase.details}
      orderDetails={
        <>
          {mayCancel ? (
            <Button variant="ghost" size="sm" className="-ml-3" disabled={busy} onClick={() => void run.cancel()}>
              {t("cancelOrder")}
            </Button>
          ) : (
            <span />
          )}
          {(isPaid || order?.confirming) && (
            <Button size="sm" variant={isPaid ? "default" : "outline"} onClick={onClose}>
              {t("close")}
            </Button>
          )}
        </>
      }
    >
      {!isPaid && (order || !other) && <Amount>{money(order ?? agreed)}</Amount>}
      {stage()}
      {failure && (
        <div className="grid justify-items-center gap-2">
          <Tell tone="error">{t(`error.${failure}`)}</Tell>
          {!order && !other && (
            <Button variant="outline" busy={busy} onClick={needsPrice || (() => void run.retry())}>
              {t(needsPrice ? "newPrice" : "common:retry")}
            </Button>
          )}
        </div>
      )}
    </ScanPaymentCheckoutView>
  );

  function stage() {
    if (!order && other) {
      return (
        <>
          <Tell>{other.confirming ? t("provider.confirming") : t("provider.other", { amount: money(other) })}</Tell>
          {!other.confirming && (
            <Button variant="outline" disabled={busy} onClick={run.takeOther}>
              {t("provider.takeOther")}
            </Button>
          )}
        </>
      );
    }
    if (!order) return choice();
    if (isPaid) {
      return (
        <>
          <CheckoutSuccessIcon celebrating={celebrates} />
          <Tell text={t("doneText")}>{t("done")}</Tell>
        </>
      );
    }
    if (isOrderOver(order)) {
      return (
        <>
          <Tell>
            {order.isRefunded
              ? t("refunded", { amount: money(order) })
              : t(`provider.${order.state as "canceled" | "expired" | "failed"}`)}
          </Tell>
          <Button variant="outline" busy={busy} onClick={() => void run.chooseAgain()}>
            {t(order.isRefunded ? "orderAgain" : "provider.again")}
          </Button>
        </>
      );
    }
    if (order.confirming) return <Tell text={t("provider.confirming")}>{t("paid")}</Tell>;
    if (!isAgreed(order, agreed)) {
      return (
        <>
          <Tell>{t("otherAmount", { now: money(order), before: money(agreed) })}</Tell>
          <AgreeButton question={money(order)} onClick={run.agree}>
            {t("payNew", { amount: money(order) })}
          </AgreeButton>
        </>
      );
    }
    return (
      <>
        <Tell>{t(isOpened ? "provider.opened" : "provider.waits")}</Tell>
        <Button variant={isOpened ? "outline" : "default"} busy={busy} onClick={() => void run.pay(order.provider)}>
          {t(isOpened ? "provider.openAgain" : "provider.open")}
        </Button>
      </>
    );
  }

  function choice() {
    // What is unfinished has to be known before anything new is offered.
    if (busy && !isOpened) return <SkeletonText lines={2} className="w-60" />;
    if (error !== undefined) return null;
    const all = offersPaypal ? (["stripe", "paypal"] as const) : (["stripe"] as const);
    const providers = all.filter((provider) => provider === "paypal" || !purchase.desk.onlyPaypal);
    return (
      <>
        <Tell text={t("provider.text")}>{t("provider.how")}</Tell>
        <div className="grid w-60 gap-2">
          {providers.map((provider) => (
            <AgreeButton
              key={provider}
              question={money(agreed)}
              variant={provider === providers[0] ? "default" : "outline"}
              aria-label={t("provider.payWith", { amount: money(agreed), provider: t(`provider.${provider}`) })}
              onClick={() => void run.pay(provider)}
            >
              <PaymentProviderIcon provider={provider} />
              {t(`provider.${provider}`)}
            </AgreeButton>
          ))}
        </div>
        <PaymentTerms />
      </>
    );
  }
}
