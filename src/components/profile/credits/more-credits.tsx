import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useTranslation } from "#src/i18n/credits.ts";
import { fetchCreditBoosters } from "#src/services/payments/boosters.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import { CloudPaymentError } from "#src/services/payments/request.ts";
import { formatCredits } from "#src/utils/credits/format.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { boosterPurchase } from "./wishes.ts";

/** Null where the cloud sells none: asking again wouldn't help. */
const readBoosters = () =>
  fetchCreditBoosters().catch((error: unknown) => {
    if (error instanceof CloudPaymentError && error.status === 404) return null;
    throw error;
  });

/** Credits that are bought once, on top of the plan. */
export function MoreCredits({ onBuy }: { onBuy: (purchase: Purchase) => void }) {
  const { t } = useTranslation("credits");
  const { openSettings } = useSettingsNav();
  const { data, failed, reload } = useCreditResource("boosters", readBoosters);
  if (data === null || data?.packs.length === 0)
    return <p className="text-small text-secondary">{t("booster.none")}</p>;
  if (!data) {
    return failed ? (
      <DataUnavailableState availability="failed" message={t("booster.failed")} onAction={() => void reload()} />
    ) : (
      <SkeletonText />
    );
  }
  if (!data.plan_eligible) {
    return (
      <div className="grid justify-items-start gap-3">
        <p className="text-small text-secondary">{t("booster.notInPlan")}</p>
        <Button variant="outline" onClick={() => openSettings("credits", { creditsView: "subscribe" })}>
          {t("plan.choose")}
        </Button>
      </div>
    );
  }
  const hasEnds = data.packs.some(({ expire_days: days }) => days > 0);
  return (
    <div className="grid gap-4">
      <p className="text-small text-secondary">{t(hasEnds ? "booster.added" : "booster.text")}</p>
      <InfoPanel>
        {data.packs.map((pack) => {
          const amount = formatCredits(pack.credit_amount);
          return (
            <div
              key={pack.code}
              className="flex min-h-15 items-center gap-4 border-b border-line py-2.5 last:border-b-0"
            >
              <div className="min-w-0 flex-1">
                <div className="text-small font-medium">{t("booster.credits", { amount })}</div>
                {pack.expire_days > 0 && (
                  <div className="text-footnote text-secondary">{t("booster.days", { count: pack.expire_days })}</div>
                )}
              </div>
              <span className="text-small tabular-nums">{paymentMoney(pack.price, pack.currency)}</span>
              <span className="flex min-w-24 justify-end">
                <Button
                  size="sm"
                  variant="outline"
                  aria-label={t("booster.buyNamed", { amount })}
                  onClick={() => onBuy(boosterPurchase(pack))}
                >
                  {t("booster.buy")}
                </Button>
              </span>
            </div>
          );
        })}
      </InfoPanel>
    </div>
  );
}
