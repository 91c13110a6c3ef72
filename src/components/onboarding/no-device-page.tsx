import { useRouter } from "@tanstack/react-router";
import { Router } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { useSignOut } from "../auth/use-sign-out.ts";
import { Button } from "../ui/button.tsx";
import { EmptyState } from "../ui/empty.tsx";
import { DesktopOnboardingFrame } from "./desktop-onboarding-frame.tsx";

/** Where an account waits that has no device. */
export function NoDevicePage() {
  const { t } = useTranslation(["onboarding", "auth"]);
  const router = useRouter();
  const signOut = useSignOut();
  const [isLooking, setLooking] = useState(false);

  const lookAgain = async () => {
    setLooking(true);
    // The entry asks the cloud anew, and leads back here when nothing has changed.
    await router.navigate({ to: "/", replace: true });
    setLooking(false);
  };
  return (
    <DesktopOnboardingFrame overlayHeader className="items-center justify-center">
      <EmptyState
        icon={Router}
        title={t("noDevice.title")}
        description={t("noDevice.text")}
        action={
          <div className="flex gap-2">
            <Button variant="outline" onClick={() => void signOut()}>
              {t("auth:signOut.action")}
            </Button>
            <Button busy={isLooking} onClick={() => void lookAgain()}>
              {t("noDevice.lookAgain")}
            </Button>
          </div>
        }
      />
    </DesktopOnboardingFrame>
  );
}
