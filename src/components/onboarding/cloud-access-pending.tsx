import { LoaderCircle } from "lucide-react";
import { useTranslation } from "../../i18n/index.ts";
import { DesktopOnboardingFrame } from "./desktop-onboarding-frame.tsx";

/** While it is being decided where the user may go. */
export function CloudAccessPending() {
  const { t } = useTranslation();
  return (
    <DesktopOnboardingFrame preserveWorkspace overlayHeader className="items-center justify-center gap-4">
      <LoaderCircle className="motion-turn text-rest" size={32} aria-hidden />
      <p role="status" className="text-small text-secondary">
        {t("loading")}
      </p>
    </DesktopOnboardingFrame>
  );
}
