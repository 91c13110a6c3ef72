import { Hammer } from "lucide-react";
import { useTranslation } from "../../i18n/index.ts";
import { EmptyState } from "../ui/empty.tsx";
import { DesktopOnboardingFrame } from "./desktop-onboarding-frame.tsx";

/** Holds the place of a page that has an address and no screen so far. */
export function NotBuiltYet() {
  const { t } = useTranslation();
  return (
    <DesktopOnboardingFrame overlayHeader className="items-center justify-center">
      <EmptyState icon={Hammer} title={t("notBuiltYet")} />
    </DesktopOnboardingFrame>
  );
}
