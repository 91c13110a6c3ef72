import { Check, Copy } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent } from "react";
import { useStore } from "zustand";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { QrCode } from "#src/components/ui/qr-code.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { usePurchaseRun } from "#src/hooks/payments/use-purchase-run.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { useCopied } from "#src/hooks/use-copied.ts";
import { useTranslation } from "#src/i18n/payments.ts";
import {
  checkoutCompleted,
  checkoutMatchesRequest,
  isCheckoutClosed,
  isCheckoutOver,
  isCheckoutPaid,
  type PaymentCheckout,
  refundedAmount,
} from "#src/services/payments/checkout.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import { type CheckoutInput, isOtherAmount, PaymentCheckoutRun } from "#src/stores/payments/checkout-run.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { formatCreditDate } from "#src/utils/credits/format.ts";
import { checkoutTitle } from "./checkout-title.ts";
import { paymentFailure } from "./failure-text.ts";
import { PendingCheckoutOrders } from "./pending-checkout-orders.tsx";
import { Amount, ScanPaymentCheckoutView, Tell } from "./scan-payment-checkout-view.tsx";
import { CheckoutSuccessIcon, useCheckoutCelebration } from "./success-icon.tsx";

/** The most bytes that a code can hold. */
const MOST_IN_A_CODE = 2900;

type ScanOrderProps = {
  input: CheckoutInput;
  open: boolean;
  title: string;
  subtitle?: ReactNode;
  onClose: () => void;
  /** The price doesn't hold any more; the user has to see a new one. */
  onNewPrice: () => void;
};

/** An order from the moment at which the user has agreed to it: its code, the payment, and what became of it. */
export function ScanOrder({ input, open, title, subtitle, onClose, onNewPrice }: ScanOrderProps) {
  const { t } = useTranslation(["payments", "common"]);
  const run = usePurchaseRun(() => new PaymentCheckoutRun(input), open);
  const state = useStore(run.store);
  const { checkout, cashier, agreed, busy, error, invalidated, clockAhead } = state;
  const isOpen = checkout?.state === "pending";
  const now = useNow(1000, open && isOpen) + clockAhead;
  const isComplete = checkout !== undefined && checkoutCompleted(checkout);
  const celebrates = useCheckoutCelebration(
    checkout?.checkout_id,
    isComplete,
    checkout?.state === "paid" && checkout.amount_minor > 0,
  );
  const close = () => {
    run.leave();
    onClose();
  };
  const gone = useEffectEvent(onClose);
  useEffect(() => {
    if (invalidated) gone();
  }, [invalidated]);

  // An order that was found may be for something else than what was chosen.
  const isOther = checkout?.request !== undefined && !checkoutMatchesRequest(checkout, input.request);
  const money = (amount: number) => paymentMoney(amount, checkout?.currency ?? agreed.currency);
  const hasOrders = state.pending.length + state.otherPending.length > 0 && !checkout;
  const left = checkout ? Date.parse(checkout.expires_at) - now : NaN;
  return (
    <ScanPaymentCheckoutView
      open={open}
      onClose={close}
      title={isOther ? checkoutTitle(checkout) : title}
      subtitle={isOther ? undefined : subtitle}
      orderDetails={
        checkout && (
          <>
            <OrderNumber no={checkout.business_order_no} />
            {isOpen && (
              <Button variant="ghost" size="sm" className="-mr-3" disabled={busy} onClick={() => void run.cancel()}>
                {t("cancelOrder")}
              </Button>
            )}
            {(isComplete || !isOpen) && (
              <Button size="sm" variant={isComplete ? "default" : "outline"} onClick={close}>
                {t("close")}
              </Button>
            )}
          </>
        )
      }
    >
      {stage()}
      {error !== undefined && (
        <div className="grid justify-items-center gap-2">
          <Tell tone="error">{t(`error.${paymentFailure(error)}`)}</Tell>
          {state.quoteRejected ? (
            <Button variant="outline" onClick={onNewPrice}>
              {t("newPrice")}
            </Button>
          ) : (
            !hasOrders && (
              <Button variant="outline" busy={busy} onClick={() => void run.retry()}>
                {t("common:retry")}
              </Button>
            )
          )}
        </div>
      )}
    </ScanPaymentCheckoutView>
  );

  function stage() {
    if (hasOrders) {
      return (
        <PendingCheckoutOrders
          pending={state.pending}
          otherPending={state.otherPending}
          busy={busy}
          onResume={(chosen) => void run.resume(chosen)}
          onCreate={() => void run.startNew()}
        />
      );
    }
    if (!checkout) {
      if (!busy) return null;
      return (
        <>
          <Amount>{money(agreed.amount)}</Amount>
          <Skeleton className="size-61 rounded-card" />
          <Tell>{t("opening")}</Tell>
        </>
      );
    }
    if (!isOpen) return outcomeOf(checkout);
    if (isOtherAmount(state)) {
      const before = paymentMoney(agreed.amount, agreed.currency);
      return (
        <>
          <Amount>{money(checkout.amount_minor)}</Amount>
          <Tell>{t("otherAmount", { now: money(checkout.amount_minor), before })}</Tell>
          <AgreeButton question={money(checkout.amount_minor)} onClick={run.agree}>
            {t("payNew", { amount: money(checkout.amount_minor) })}
          </AgreeButton>
        </>
      );
    }
    // Only the cloud knows whether the phone was faster.
    if (left <= 0) return <Tell>{t("runOut")}</Tell>;
    return (
      <>
        <Amount>{money(checkout.amount_minor)}</Amount>
        {cashier && cashier.length <= MOST_IN_A_CODE ? (
          <>
            <QrCode size={245} text={cashier} label={t("codeLabel", { amount: money(checkout.amount_minor) })} />
            <Tell text={left > 0 && t("holds", { count: Math.max(1, Math.round(left / 60_000)) })}>{t("scan")}</Tell>
          </>
        ) : (
          !busy && error === undefined && <Tell>{t("error.noCode")}</Tell>
        )}
      </>
    );
  }

  function outcomeOf(order: PaymentCheckout) {
    const refunded = refundedAmount(order);
    const isQuoted = input.request.quote_id !== undefined;
    const again = (
      <Button variant="outline" busy={busy} onClick={() => (isQuoted ? onNewPrice() : void run.startNew())}>
        {t(isQuoted ? "newPrice" : isCheckoutClosed(order) ? "newCode" : "orderAgain")}
      </Button>
    );
    if (order.state === "expired" || order.state === "canceled") {
      return (
        <>
          <Tell>{t(order.state)}</Tell>
          {again}
        </>
      );
    }
    if (!isCheckoutPaid(order)) return <Tell>{t("error.noAnswer")}</Tell>;
    if (order.fulfillment_state === "failed") {
      return (
        <>
          <Tell>{refunded ? t("refunded", { amount: money(refunded) }) : t("undelivered")}</Tell>
          {isCheckoutOver(order) && again}
        </>
      );
    }
    const extra = refunded > 0 && t("refundedExtra", { amount: money(refunded) });
    if (!isComplete) return <Tell text={extra || t("settingUp")}>{t("paid")}</Tell>;
    const until = order.domain_result?.period_end;
    return (
      <>
        <CheckoutSuccessIcon celebrating={celebrates} />
        <Tell text={extra || (until ? t("doneUntil", { date: formatCreditDate(until) }) : t("doneText"))}>
          {t("done")}
        </Tell>
      </>
    );
  }
}

function OrderNumber({ no }: { no: string }) {
  const { t } = useTranslation("payments");
  const { isCopied, sayCopied } = useCopied();
  const copy = async () => {
    if (await copyTextToClipboard(no)) sayCopied();
  };
  return (
    <span className="flex items-center gap-1 text-footnote text-secondary tabular-nums">
      {t("order", { no })}
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={t(isCopied ? "copied" : "copyOrder")}
        onClick={() => void copy()}
      >
        {isCopied ? <Check /> : <Copy />}
      </Button>
    </span>
  );
}
