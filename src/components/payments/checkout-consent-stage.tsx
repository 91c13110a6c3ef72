import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { QrCode } from "#src/components/ui/qr-code.tsx";
import { useTranslation } from "#src/i18n/payments.ts";
import { PaymentTerms } from "./payment-terms.tsx";

type ConsentProps = {
  /** There is nothing to pay. */
  zeroCash: boolean;
  /** The price is being asked for. */
  busy: boolean;
  refreshRequired: boolean;
  /** What is agreed to. */
  price: string;
  onConfirm: () => void;
  onRefresh: () => void;
};

/** Before the user agrees there is no order. The code behind the words is only a picture of one. */
export function CheckoutConsentStage({ zeroCash, busy, refreshRequired, price, onConfirm, onRefresh }: ConsentProps) {
  const { t } = useTranslation("payments");
  const label = busy ? "pricing" : refreshRequired ? "newPrice" : zeroCash ? "agreeConfirm" : "agreeAndPay";
  return (
    <div className="relative grid size-54 place-items-center overflow-hidden rounded-card border border-line bg-surface">
      {!zeroCash && (
        <div aria-hidden className="absolute inset-0 opacity-12 blur-[3px] dark:opacity-8">
          <QrCode text="morvane-tolv" label="" className="size-full" />
        </div>
      )}
      <div className="relative grid justify-items-center gap-3 px-3">
        <div className="grid justify-items-center">
          <p className="text-small font-medium text-primary">{t(zeroCash ? "nothingToPay" : "read")}</p>
          <PaymentTerms variant="link" />
        </div>
        <AgreeButton question={`${label} ${price}`} busy={busy} onClick={refreshRequired ? onRefresh : onConfirm}>
          {t(label)}
        </AgreeButton>
      </div>
    </div>
  );
}
