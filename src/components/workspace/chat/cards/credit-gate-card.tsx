import { type ComponentProps, useRef, useState } from "react";
import { useChatCreditPlan } from "#src/hooks/credits/use-credit-plan.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { CreditScene } from "#src/services/tracking/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { USER_CREDITS_INSUFFICIENT_CODE } from "#src/utils/chat/converters/errors/index.ts";
import type { ErrorRecovery } from "#src/utils/chat/timeline/records.ts";
import { CREDIT_BALANCE_CHANGED_EVENT } from "#src/utils/credits/balance-changed.ts";
import { useMessageContext } from "../bubble/surroundings.ts";
import { useCreditInsufficientExposure } from "./credit-exposure.ts";
import { ErrorRecoveryCard } from "./error-recovery-card.tsx";

type CreditGateCardProps = Omit<ComponentProps<typeof ErrorRecoveryCard>, "onRetry" | "isRetrying" | "failure"> & {
  onRetry?: (() => Promise<void>) | undefined;
  /** What has failed, the same for every card that tells of it. */
  exposureKey: string;
  /** What has failed; by default some work of the chat. */
  scene?: CreditScene;
};

export const isOutOfCredits = ({ code }: Pick<ErrorRecovery, "code">): boolean =>
  code === USER_CREDITS_INSUFFICIENT_CODE;

const accountNow = () => useAuthStore.getState().userInfo?.sub;

/** The user's credits are used up. Only another try tells whether there are new ones, never a stored balance. */
export function CreditGateCard({ onRetry, exposureKey, scene, ...card }: CreditGateCardProps) {
  const { t } = useTranslation("chat");
  const { conversationId, entryId } = useMessageContext();
  const isBusy = useRef(false);
  const [isRetrying, setRetrying] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const isOfApp = entryId === "app_creation" || entryId === "app_sidebar";
  const ofChat = conversationId?.startsWith("cron_") ? "scheduled_task" : isOfApp ? "site" : "chat";
  const element = useCreditInsufficientExposure(scene ?? ofChat, exposureKey);

  const retry = async () => {
    if (isBusy.current || !onRetry) return;
    isBusy.current = true;
    const account = accountNow();
    setFailed(false);
    setRetrying(true);
    try {
      await onRetry();
      if (accountNow() === account) window.dispatchEvent(new Event(CREDIT_BALANCE_CHANGED_EVENT));
    } catch (error) {
      console.warn("[chat] another try without credits failed:", error);
      if (accountNow() === account) setFailed(true);
    } finally {
      isBusy.current = false;
      setRetrying(false);
    }
  };
  return (
    <div ref={element}>
      {card.onAction && <PlanFollower />}
      <ErrorRecoveryCard
        {...card}
        onRetry={onRetry && (() => void retry())}
        isRetrying={isRetrying}
        failure={hasFailed ? t("card.actionFailed") : undefined}
      />
    </div>
  );
}

/** Where "buy" leads depends on the plan. An old failure, which offers nothing any more, doesn't ask for it. */
function PlanFollower(): null {
  useChatCreditPlan();
  return null;
}
