import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useSubscriptionClock } from "#src/hooks/credits/use-subscription-clock.ts";
import { uiLocale, useTranslation } from "#src/i18n/credits.ts";
import {
  cancelCurrentSubscription,
  type CreditSubscription,
  resumeCurrentSubscription,
  subscriptionRenewalPending,
} from "#src/services/billing/index.ts";
import { planStateOf, type PlanAction } from "#src/services/billing/plan-state.ts";
import { again } from "#src/services/page/again.ts";

const LOOK_EVERY_MS = 5000;

type PlanStateProps = {
  subscription: CreditSubscription;
  /** Reads the plan anew. */
  refresh: () => Promise<CreditSubscription | null | undefined>;
  /** The plan has come to its end while the page was open. */
  onEnd: () => void;
  /** Shows where the next period is paid. */
  onRenew: (plan: CreditSubscription) => Promise<void>;
  onChoose: () => void;
};

/** Whether the plan runs, ends or waits, and the one thing that can be done about it. */
export function SubscriptionLifecycleNotice({ subscription, refresh, onEnd, onRenew, onChoose }: PlanStateProps) {
  const { t } = useTranslation("credits");
  const confirm = useConfirm();
  const now = useSubscriptionClock(subscription, onEnd);
  const { text, plan, date, nextUntil, days, action, blocked } = planStateOf(subscription, now, uiLocale());
  const { change, renew, isBusy, failure } = useRenewalChange(refresh);
  const isAwaited = subscriptionRenewalPending(subscription);
  const look = useEffectEvent(() => void refresh());
  useEffect(() => (isAwaited ? again(LOOK_EVERY_MS, () => look()) : undefined), [isAwaited]);
  const cancel = async () => {
    const isSure = await confirm({
      title: t("plan.cancelTitle", { plan }),
      description: t("plan.cancelText", { date }),
      confirmLabel: t("plan.cancel"),
      cancelLabel: t("plan.keep"),
      tone: "destructive",
    });
    if (isSure) await change(true);
  };
  const act: Record<PlanAction, () => void> = {
    cancel: () => void cancel(),
    resume: () => void change(false),
    renew: () => void renew(() => onRenew(subscription)),
    choose: onChoose,
    look: () => void refresh(),
  };
  return (
    <section className="flex flex-wrap items-center gap-x-6 gap-y-2 text-small">
      <div role="status" className="min-w-0 flex-[1_1_min-content]">
        <p className="wrap-anywhere">{t(`plan.${text}`, { plan, date, count: days })}</p>
        {nextUntil && <p className="text-footnote text-secondary">{t("plan.nextUntil", { plan, date: nextUntil })}</p>}
        {blocked && <p className="text-footnote text-secondary">{t(`plan.${blocked}`)}</p>}
        {failure && <p className="text-footnote text-error">{t(`plan.${failure}`)}</p>}
      </div>
      {action && (
        <Button
          size="sm"
          variant={action === "cancel" || action === "look" ? "ghost" : "outline"}
          className={action === "cancel" || action === "look" ? "-mr-3" : undefined}
          busy={isBusy}
          onClick={act[action]}
        >
          {t(`plan.${action}`)}
        </Button>
      )}
    </section>
  );
}

/** Ends, resumes or buys the renewal, one at a time. Whatever comes back, only what the cloud then holds counts. */
function useRenewalChange(refresh: PlanStateProps["refresh"]) {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<"notChanged" | "unclear">();
  const running = useRef(false);
  const alone = async (work: () => Promise<void>) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setFailure(undefined);
    await work();
    running.current = false;
    setBusy(false);
  };
  const change = (stops: boolean) =>
    alone(async () => {
      try {
        await (stops ? cancelCurrentSubscription() : resumeCurrentSubscription());
      } catch (error) {
        console.warn("[credits] the renewal may not have changed:", error);
      }
      const held = await refresh();
      if (!held) setFailure("unclear");
      // PayPal takes a while to confirm it.
      else if (subscriptionRenewalPending(held)) return;
      else if ((held.cancel_at_period_end ?? false) !== stops) setFailure("notChanged");
    });
  const renew = (open: () => Promise<void>) =>
    alone(async () => {
      await open();
      // A refusal means that the plan isn't as it says here.
      await refresh();
    });
  return { change, renew, isBusy, failure };
}
