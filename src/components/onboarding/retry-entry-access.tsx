import { useMatches, useRouter } from "@tanstack/react-router";
import { useState } from "react";
import { useTranslation } from "../../i18n/index.ts";
import { Button } from "../ui/button.tsx";
import { DesktopOnboardingFrame } from "./desktop-onboarding-frame.tsx";

/** The decision where the user may go couldn't be made. */
export function RetryEntryAccess() {
  const { t } = useTranslation();
  const router = useRouter();
  const inWorkspace = useMatches({ select: (matches) => matches.some(({ routeId }) => routeId === "/workspace") });
  const [running, setRunning] = useState(false);

  const retry = async () => {
    const to = inWorkspace ? "/workspace/chat" : "/";
    setRunning(true);
    try {
      if (router.state.location.pathname === to) await router.invalidate();
      else await router.navigate({ to, search: {}, hash: "", replace: true });
    } finally {
      setRunning(false);
    }
  };
  return (
    <DesktopOnboardingFrame preserveWorkspace overlayHeader className="items-center justify-center gap-4">
      <p role="status" className="text-small text-secondary">
        {t(running ? "loading" : "loadFailed")}
      </p>
      <Button disabled={running} onClick={() => void retry()}>
        {t("retry")}
      </Button>
    </DesktopOnboardingFrame>
  );
}
