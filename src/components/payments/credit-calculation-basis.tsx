import { Info } from "lucide-react";
import { Explanation } from "#src/components/ui/explanation.tsx";
import { useTranslation } from "#src/i18n/payments.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { CreditBasis } from "#src/services/payments/quotes.ts";
import { formatCredits } from "#src/utils/credits/format.ts";

/** How the worth of an older plan was worked out. */
export function CreditCalculationBasis({
  sourceValue,
  remainingCredits,
  sourceTotalCredits,
  currency,
}: CreditBasis & { currency: string }) {
  const { t } = useTranslation("payments");
  return (
    <Explanation
      label={t("creditBasis.label")}
      className="-my-1.5"
      text={
        <>
          <p>{t("creditBasis.paid", { amount: paymentMoney(sourceValue, currency) })}</p>
          <p>
            {t("creditBasis.left", {
              remaining: formatCredits(remainingCredits),
              total: formatCredits(sourceTotalCredits),
            })}
          </p>
        </>
      }
    >
      <Info />
    </Explanation>
  );
}
