import { type ComponentProps, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { CREDIT_BALANCE_CHANGED_EVENT } from "#src/utils/credits/balance-changed.ts";
import { ErrorRecoveryCard } from "../../cards/error-recovery-card.tsx";

type ChatCreditRecoveryProps = Omit<ComponentProps<typeof ErrorRecoveryCard>, "onRetry" | "isRetrying" | "failure"> & {
  onRetry?: (() => Promise<void>) | undefined;
};

const accountNow = () => useAuthStore.getState().userInfo?.sub;

/** The user's credits are used up. Only another try tells whether there are new ones, never a stored balance. */
export function ChatCreditRecovery({ onRetry, ...card }: ChatCreditRecoveryProps) {
  const { t } = useTranslation("chat");
  const isBusy = useRef(false);
  const [isRetrying, setRetrying] = useState(false);
  const [hasFailed, setFailed] = useState(false);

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
    <ErrorRecoveryCard
      {...card}
      onRetry={onRetry && (() => void retry())}
      isRetrying={isRetrying}
      failure={hasFailed ? t("card.actionFailed") : undefined}
    />
  );
}
