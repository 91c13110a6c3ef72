import { useState } from "react";
import { useTranslation } from "#src/i18n/payments.ts";
import { usePaymentQuote } from "#src/hooks/payments/use-payment-quote.ts";
import type { PaymentCheckout, PaymentCheckoutRequest } from "#src/services/payments/checkout.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { CreditBasis } from "#src/services/payments/quotes.ts";
import { showPurchase } from "#src/services/payments/remembered.ts";
import type { Agreed } from "#src/stores/payments/checkout-run.ts";
import { CheckoutConsentStage } from "./checkout-consent-stage.tsx";
import { CreditCalculationBasis } from "./credit-calculation-basis.tsx";
import { paymentFailure } from "./failure-text.ts";
import { ScanOrder } from "./scan-order.tsx";
import { Amount, ScanPaymentCheckoutView, Tell } from "./scan-payment-checkout-view.tsx";

/** What the user is asked to agree to. */
export type ScanTerms = Agreed & {
  request: PaymentCheckoutRequest;
  /** What an older plan is still worth, and the price without that. */
  credit?: number;
  price?: number;
  /** How the credit was worked out. */
  basis?: CreditBasis;
};

export type ScanPurchase = {
  title: string;
  details?: string;
  occasion?: string;
  /** The price, or how to get today's. */
  terms: ScanTerms | ((signal: AbortSignal) => Promise<ScanTerms>);
  /** The user has agreed already: to an order that is taken up again, or before a reload. */
  isAgreed?: boolean;
  resumeCheckoutId?: string;
};

type DialogProps = {
  purchase: ScanPurchase;
  open: boolean;
  onClose: () => void;
  onComplete: (checkout: PaymentCheckout) => void;
};

/** Buys something that is paid by scanning a code. Each purchase needs a `key` of its own. */
export function ScanCheckoutDialog({ purchase, open, onClose, onComplete }: DialogProps) {
  const { t } = useTranslation("payments");
  const { title, details, occasion = "", terms: given, resumeCheckoutId } = purchase;
  const { quote, busy, failure, load } = usePaymentQuote(typeof given === "function" ? given : undefined, open);
  const terms = typeof given === "function" ? quote : given;
  const [agreed, setAgreed] = useState<{ terms: ScanTerms; order: number } | undefined>(() =>
    purchase.isAgreed && typeof given !== "function" ? { terms: given, order: 0 } : undefined,
  );
  const close = () => {
    showPurchase(undefined);
    onClose();
  };
  const credit = terms?.credit ?? 0;
  const money = (amount: number) => paymentMoney(amount, terms?.currency ?? "");
  const credited = credit > 0 && t("credited", { credit: money(credit), price: money(terms?.price ?? credit) });
  const facts = [details, credited].filter(Boolean).join("\n");
  const subtitle =
    credit > 0 && terms?.basis ? (
      <>
        {facts} <CreditCalculationBasis {...terms.basis} currency={terms.currency} />
      </>
    ) : (
      facts
    );
  const agree = () => {
    if (!terms) return;
    const { request, amount, currency } = terms;
    showPurchase({ request, amount, currency, occasion, title, details: facts });
    setAgreed(({ order } = { terms, order: 0 }) => ({ terms, order: order + 1 }));
  };

  if (agreed) {
    const { request, amount, currency } = agreed.terms;
    return (
      <ScanOrder
        key={agreed.order}
        input={{
          request,
          occasion,
          agreed: { amount, currency },
          isNew: agreed.order > 0,
          resumeCheckoutId,
          onComplete,
        }}
        open={open}
        title={title}
        subtitle={subtitle}
        onClose={close}
        onNewPrice={() => {
          showPurchase(undefined);
          setAgreed(undefined);
          if (typeof given === "function") void load();
          else close();
        }}
      />
    );
  }
  return (
    <ScanPaymentCheckoutView open={open} onClose={close} title={title} subtitle={subtitle}>
      {terms && <Amount>{money(terms.amount)}</Amount>}
      <CheckoutConsentStage
        zeroCash={terms?.amount === 0}
        busy={busy}
        price={terms ? money(terms.amount) : ""}
        refreshRequired={!terms || failure !== undefined}
        onConfirm={agree}
        onRefresh={() => void load()}
      />
      {failure !== undefined && <Tell tone="error">{t(`error.${paymentFailure(failure)}`)}</Tell>}
    </ScanPaymentCheckoutView>
  );
}
