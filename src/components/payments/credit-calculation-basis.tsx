import { Info } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "#src/components/ui/tooltip.tsx";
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
  const [isOpen, setOpen] = useState(false);
  const show = (event: MouseEvent) => {
    event.preventDefault();
    setOpen(true);
  };
  return (
    <Tooltip open={isOpen} onOpenChange={setOpen}>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="icon-sm" className="-my-1.5" aria-label={t("creditBasis.label")} onClick={show}>
          <Info />
        </Button>
      </TooltipTrigger>
      <TooltipContent side="top">
        <p>{t("creditBasis.paid", { amount: paymentMoney(sourceValue, currency) })}</p>
        <p>
          {t("creditBasis.left", {
            remaining: formatCredits(remainingCredits),
            total: formatCredits(sourceTotalCredits),
          })}
        </p>
      </TooltipContent>
    </Tooltip>
  );
}
