import { ChevronDown, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "#src/components/ui/collapsible.tsx";
import { useTranslation } from "#src/i18n/credits.ts";
import { Trans } from "#src/i18n/trans.ts";
import type { CreditPoolSnapshot, CreditSubscription } from "#src/services/billing/index.ts";
import { formatCreditDate, formatCredits, splitCredits } from "#src/utils/credits/format.ts";
import { isManualSubscription } from "#src/services/billing/lifecycle.ts";
import {
  buildPoolCards,
  type CreditPoolBatch,
  type CreditPoolCard,
  creditPoolProgress,
} from "#src/services/billing/pool-cards.ts";

type BalanceProps = {
  snapshot: CreditPoolSnapshot;
  subscription: CreditSubscription | null | undefined;
  /** Credits of each month that the plan gives. */
  allowance: number | undefined;
};

/** How many credits are left, and until when. */
export function Balance({ snapshot, subscription, allowance = 0 }: BalanceProps) {
  const { t } = useTranslation("credits");
  const { pools, poolsUnavailable, availableBalance, heldCredits = 0, monthlyFree, monthlyFreeAllowance } = snapshot;
  // A month that is used up may have no credits left that would name its end.
  const freeUntil = monthlyFree ? snapshot.monthlyExpiresAt : undefined;
  if (poolsUnavailable) {
    return availableBalance === undefined ? (
      <p className="text-small text-secondary">{t("unknownBalance")}</p>
    ) : (
      <p className="text-small text-secondary">
        <Figure amount={availableBalance} /> {t("left")}
      </p>
    );
  }
  const [monthly, ...others] = buildPoolCards(pools, monthlyFree ? monthlyFreeAllowance : allowance);
  return (
    <section className="grid gap-3">
      {monthly && (
        <Month
          card={monthly}
          endsAt={monthly.batches[0]?.expireAt ?? freeUntil}
          renews={monthlyFree === true || goesOn(subscription, monthly)}
        />
      )}
      {others.map((card) => (
        <OtherCredits key={card.type} card={card} />
      ))}
      {heldCredits > 0 && (
        <p className="text-footnote text-secondary">
          <Amount text="setAside" amount={heldCredits} />
        </p>
      )}
    </section>
  );
}

/** Whether there will be new credits when the month's end. Undefined as long as the plan isn't known. */
function goesOn(subscription: CreditSubscription | null | undefined, { batches }: CreditPoolCard): boolean | undefined {
  if (!subscription) return subscription === null ? false : undefined;
  const { pending_renew: next, cancel_at_period_end: stops, current_period_end: end } = subscription;
  if (next || Date.parse(end ?? "") > Date.parse(batches[0]?.expireAt ?? "")) return true;
  return !isManualSubscription(subscription) && !stops;
}

function Figure({ amount }: { amount: number }) {
  const [whole, rest] = splitCredits(amount);
  return (
    <strong className="mr-1 text-display font-semibold tracking-[-0.02em] text-primary tabular-nums">
      {whole}
      {rest && <span className="text-title">{rest}</span>}
    </strong>
  );
}

const Amount = ({ text, amount }: { text: "setAside" | `more.${CreditPoolCard["type"]}`; amount: number }) => (
  <Trans
    ns="credits"
    i18nKey={text as "setAside"}
    values={{ amount: formatCredits(amount) }}
    components={{ b: <b className="font-medium text-primary tabular-nums" /> }}
  />
);

const barColors = { brand: "bg-mark", warning: "bg-warning", exhausted: "" };

type MonthProps = { card: CreditPoolCard; endsAt: string | undefined; renews: boolean | undefined };

function Month({ card, endsAt, renews }: MonthProps) {
  const { t } = useTranslation("credits");
  const { remaining, initial, batches } = card;
  const progress = creditPoolProgress(card);
  const endsInParts = batches.length > 1;
  return (
    <div className="grid gap-2.5">
      <div className="flex flex-wrap items-baseline justify-between gap-x-6 gap-y-1">
        <p className="text-small text-secondary">
          <Figure amount={remaining} /> {initial > 0 ? t("leftOf", { initial: formatCredits(initial) }) : t("left")}
          {progress && progress.tone !== "brand" && (
            <TriangleAlert aria-hidden className="ml-2 inline size-4 text-warning" strokeWidth={1.75} />
          )}
        </p>
        {endsAt && renews !== undefined && (renews || !endsInParts) && (
          <time dateTime={endsAt} className="text-footnote text-tertiary">
            {t(renews ? "newOnes" : "endOn", { date: formatCreditDate(endsAt) })}
          </time>
        )}
      </div>
      {progress && (
        <div
          role="meter"
          aria-label={t("share")}
          aria-valuemin={0}
          aria-valuemax={initial}
          aria-valuenow={Math.min(initial, Math.max(0, remaining))}
          aria-valuetext={`${formatCredits(remaining)} ${t("leftOf", { initial: formatCredits(initial) })}`}
          className="h-2 overflow-hidden rounded-[2px] bg-fill-active"
        >
          <div className={cn("h-full", barColors[progress.tone])} style={{ width: `${progress.ratio * 100}%` }} />
        </div>
      )}
      {endsInParts && <WhenTheyEnd batches={batches} />}
    </div>
  );
}

function OtherCredits({ card: { type, remaining, batches } }: { card: CreditPoolCard }) {
  const { t } = useTranslation("credits");
  const [first] = batches;
  const amount = <Amount text={`more.${type}`} amount={remaining} />;
  if (batches.length > 1) return <WhenTheyEnd batches={batches}>{amount} </WhenTheyEnd>;
  return (
    <p className="text-footnote text-secondary">
      {amount} {first && endOf(first)}
    </p>
  );

  function endOf({ expireAt, noExpiry }: CreditPoolBatch): string {
    if (expireAt) return t("until", { date: formatCreditDate(expireAt) });
    return noExpiry ? t("never") : t("endUnknown");
  }
}

/** Credits that don't all end together: each part with its end. */
function WhenTheyEnd({ batches, children }: { batches: readonly CreditPoolBatch[]; children?: ReactNode }) {
  const { t } = useTranslation("credits");
  return (
    <Collapsible className="text-footnote text-secondary">
      <p>
        {children}
        <CollapsibleTrigger className="group inline-flex cursor-pointer items-center gap-0.5 rounded-chip text-accent hover:underline">
          {t("whenTheyEnd")}
          <ChevronDown aria-hidden className="size-3.5 transition-transform group-data-[state=open]:rotate-180" />
        </CollapsibleTrigger>
      </p>
      <CollapsibleContent>
        <ul className="mt-1 grid gap-0.5 tabular-nums">
          {batches.map((batch) => (
            <li key={batch.expireAt ?? String(batch.noExpiry)}>{batchText(batch)}</li>
          ))}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  );

  function batchText({ expireAt, noExpiry, remaining: left }: CreditPoolBatch): string {
    const amount = formatCredits(left);
    if (expireAt) return t("batch.until", { amount, date: formatCreditDate(expireAt) });
    return noExpiry ? t("batch.never", { amount }) : t("batch.unknown", { amount });
  }
}
