import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/payments.ts";
import type { PaymentCheckout } from "#src/services/payments/checkout.ts";
import { paymentMoney } from "#src/services/payments/money.ts";

type OrdersProps = {
  pending: PaymentCheckout[];
  otherPending: PaymentCheckout[];
  busy: boolean;
  onResume: (checkout: PaymentCheckout) => void;
  onCreate: () => void;
};

/** Unfinished orders of which only the user knows the right one. */
export function PendingCheckoutOrders({ pending, otherPending, busy, onResume, onCreate }: OrdersProps) {
  const { t } = useTranslation("payments");
  if (!pending.length && !otherPending.length) return null;
  const rows = (checkouts: PaymentCheckout[]) =>
    checkouts.map((checkout) => (
      <Button
        key={checkout.checkout_id}
        variant="outline"
        disabled={busy}
        className="h-auto flex-col items-start gap-0 py-2 text-left whitespace-normal"
        onClick={() => onResume(checkout)}
      >
        <span>
          {checkout.product.title} · {paymentMoney(checkout.amount_minor, checkout.currency)}
        </span>
        <span className="text-footnote font-normal wrap-anywhere text-secondary">{checkout.business_order_no}</span>
      </Button>
    ));
  return (
    <section className="grid w-full gap-2 text-left">
      {pending.length > 0 && <p>{t("pendingOrders")}</p>}
      {rows(pending)}
      {otherPending.length > 0 && <p>{t("otherOrders")}</p>}
      {rows(otherPending)}
      {pending.length > 0 && (
        <Button variant="ghost" disabled={busy} onClick={onCreate}>
          {t("newOrder")}
        </Button>
      )}
    </section>
  );
}
