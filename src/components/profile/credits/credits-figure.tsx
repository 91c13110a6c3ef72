import { useTranslation } from "#src/i18n/profile.ts";
import { sumCredits } from "#src/services/billing/index.ts";
import { formatCredits } from "#src/utils/credits/format.ts";
import { useCreditPools } from "./use-credits.ts";

/** How many credits there are, for a row of a menu. */
export function CreditsFigure() {
  const { t } = useTranslation("profile");
  const { data, failed } = useCreditPools();
  const left =
    data?.availableBalance ??
    (data?.pools.length ? sumCredits(data.pools.map((pool) => pool.amount_remaining)) : undefined);
  return (
    <span className="flex items-baseline justify-between gap-6">
      {t("nav.credits")}
      {left === undefined && failed && (
        // The page behind this row has another try, and so has each opening of the menu.
        <span className="text-footnote text-warning">{t("nav.creditsUnread")}</span>
      )}
      {left !== undefined && <span className="text-footnote text-tertiary tabular-nums">{formatCredits(left)}</span>}
    </span>
  );
}
