import type { ComponentProps } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";

type SendCodeButtonProps = ComponentProps<typeof Button> & {
  /** Seconds until another code can be sent. */
  cooldown: number;
  /** The last one can still be entered. */
  hasCode: boolean;
};

/** Sends a code, or leads back to the one that is under way. */
export function SendCodeButton({ cooldown, hasCode, disabled = false, ...button }: SendCodeButtonProps) {
  const { t } = useTranslation("auth");
  const waits = cooldown > 0 && !hasCode;
  return (
    <Button type="submit" size="lg" disabled={disabled || waits} {...button}>
      {hasCode ? t("signIn.enterCode") : waits ? t("signIn.sendCodeIn", { seconds: cooldown }) : t("signIn.sendCode")}
    </Button>
  );
}
