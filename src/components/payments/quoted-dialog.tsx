import { useState } from "react";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { usePaymentQuote } from "#src/hooks/payments/use-payment-quote.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { useTranslation } from "#src/i18n/payments.ts";
import type { CloudChangeQuote } from "#src/services/cloud-hosts/records.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { OrderDesk } from "#src/services/payments/provider-order.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { paymentFailure } from "./failure-text.ts";
import { ProviderCheckoutDialog, type ProviderDialogProps } from "./provider-checkout-dialog.tsx";
import { Amount, ScanPaymentCheckoutView, Tell } from "./scan-payment-checkout-view.tsx";

export type QuotedPurchase = {
  title: string;
  details?: string;
  ask: (signal: AbortSignal) => Promise<CloudChangeQuote>;
  deskFor: (quote: CloudChangeQuote) => OrderDesk;
};

type DialogProps = Omit<ProviderDialogProps, "purchase"> & { purchase: QuotedPurchase };

/** Asks the cloud for the price first. A price that has run out gives way to a new one, which has to be agreed to. */
export function QuotedDialog({ purchase, ...dialog }: DialogProps) {
  const { t } = useTranslation("payments");
  const { title, details, ask, deskFor } = purchase;
  const { quote, busy, failure, load } = usePaymentQuote(ask, dialog.open);
  const [agreed, setAgreed] = useState<CloudChangeQuote>();
  const now = useNow(1000, dialog.open && !agreed) + cloudClockAhead() * 1000;
  if (agreed) {
    const { amount, product } = agreed;
    const priced = {
      title,
      ...(details && { details }),
      agreed: { amount, currency: product.currency },
      desk: deskFor(agreed),
    };
    const askAgain = () => {
      setAgreed(undefined);
      void load();
    };
    return <ProviderCheckoutDialog purchase={priced} {...dialog} onNewPrice={askAgain} />;
  }
  const isOver = quote !== undefined && !(Date.parse(quote.expiresAt) > now);
  const money = (amount: number) => paymentMoney(amount, quote?.product.currency ?? "");
  return (
    <ScanPaymentCheckoutView low open={dialog.open} onClose={dialog.onClose} title={title} subtitle={details}>
      {quote && !isOver && (
        <>
          <Amount>{money(quote.amount)}</Amount>
          {quote.credit > 0 && <Tell>{t("credited", { credit: money(quote.credit), price: money(quote.price) })}</Tell>}
        </>
      )}
      {failure !== undefined && <Tell tone="error">{t(`error.${paymentFailure(failure)}`)}</Tell>}
      {quote && !isOver && failure === undefined ? (
        <AgreeButton question={money(quote.amount)} busy={busy} onClick={() => setAgreed(quote)}>
          {t("payNew", { amount: money(quote.amount) })}
        </AgreeButton>
      ) : (
        <Button variant="outline" busy={busy} onClick={() => void load()}>
          {t("newPrice")}
        </Button>
      )}
    </ScanPaymentCheckoutView>
  );
}
