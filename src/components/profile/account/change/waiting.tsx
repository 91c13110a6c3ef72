import { useState } from "react";
import { useTranslation } from "#src/i18n/profile.ts";
import { useCooldown } from "#src/stores/account-security/index.ts";

/** An address has got a code a moment ago. Counts down on the screen; a screen reader says it once. */
export function Waiting({ address }: { address: string }) {
  const { t } = useTranslation("profile");
  const seconds = useCooldown(address);
  const [atFirst] = useState(seconds);
  if (!seconds) return t("identifier.errors.rateLimited");
  return (
    <>
      <span className="sr-only">{t("identifier.wait", { seconds: atFirst })}</span>
      <span aria-hidden className="tabular-nums">
        {t("identifier.wait", { seconds })}
      </span>
    </>
  );
}
