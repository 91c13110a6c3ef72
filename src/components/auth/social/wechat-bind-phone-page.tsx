import { useNavigate, useSearch } from "@tanstack/react-router";
import { ArrowLeft } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useOnboardingPresentation } from "#src/components/onboarding/presentation/use-onboarding-presentation.ts";
import { cancelWechatSignIn, getPendingWechatSignIn } from "#src/services/account/social/index.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { signInRouteForWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";
import { Gate } from "../gate/gate.tsx";
import { useFinishSignIn } from "../sign-in/use-finish-sign-in.ts";
import { WechatBindPhoneForm } from "./wechat-bind-phone-form.tsx";

/** WeChat has said who the user is; the account still wants a phone number. */
export function WechatBindPhonePage() {
  const { flow, redirectTo } = useSearch({ from: "/wechat-phone" });
  return <BindPhone key={flow} flow={flow} redirectTo={redirectTo} />;
}

function BindPhone({ flow, redirectTo }: { flow: string; redirectTo: string | undefined }) {
  useOnboardingPresentation("intro");
  const { t } = useTranslation();
  const navigate = useNavigate();
  const [pending] = useState(() => getPendingWechatSignIn(flow));
  const [busy, setBusy] = useState(false);
  const onSignedIn = useFinishSignIn(getRegion(), redirectTo);
  useCancelOnLeave(pending);

  const restart = () => {
    cancelWechatSignIn(pending);
    void navigate({ to: signInRouteForWorkspaceRedirect(), search: redirectTo ? { redirectTo } : {}, replace: true });
  };
  return (
    <Gate
      busy={busy}
      corner={
        <Button variant="ghost" size="sm" className="text-secondary" onClick={restart}>
          <ArrowLeft />
          {t("back")}
        </Button>
      }
    >
      <WechatBindPhoneForm
        pending={pending}
        onBusy={setBusy}
        onSuccess={(phone) => onSignedIn("wechat", phone)}
        onRestart={restart}
      />
    </Gate>
  );
}

/** The sign-ins whose page is on screen. */
const shown = new Set<string>();

/** Whoever leaves gives up the sign-in that waits; a page that is only set up anew doesn't. */
function useCancelOnLeave(pending: ReturnType<typeof getPendingWechatSignIn>): void {
  useEffect(() => {
    if (!pending) return;
    shown.add(pending.id);
    return () => {
      shown.delete(pending.id);
      queueMicrotask(() => {
        if (!shown.has(pending.id)) cancelWechatSignIn(pending);
      });
    };
  }, [pending]);
}
