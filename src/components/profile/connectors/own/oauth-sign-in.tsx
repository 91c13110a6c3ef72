import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { CustomConnection } from "#src/services/connectors/custom/records.ts";
import { cancelSignIn, type OwnSignIn, signInToConnection } from "#src/stores/connectors/custom/sign-in.ts";

type Props = { connection: CustomConnection; onSignedIn: () => void };

/** Some connections sign in on a page of their service, as long as the cloud runs them. */
export function OAuthSignIn({ connection: { id, status, secret_configured: hasSecret }, onSignedIn }: Props) {
  const { t } = useTranslation(["connections", "common"]);
  const [now, setNow] = useState<OwnSignIn>();
  const isRunning = now?.step === "opening" || now?.step === "waiting";
  const isSignedIn = now?.step === "done" || (status === "active" && hasSecret);
  const begin = () =>
    signInToConnection(id, (next) => {
      setNow(next);
      if (next.step === "done") onSignedIn();
    });
  return (
    <div className="flex flex-wrap items-center gap-3">
      <p
        role={now?.step === "failed" ? "alert" : "status"}
        className={now?.step === "failed" ? "text-footnote text-error" : "text-footnote text-secondary"}
      >
        {now?.step === "failed"
          ? t(`failed.${now.reason}`)
          : now?.step === "opening" || now?.step === "waiting"
            ? t(`step.${now.step}`)
            : t(isSignedIn ? "own.oauth.signedIn" : "account.signedOut")}
      </p>
      {isRunning ? (
        <Button variant="ghost" size="sm" onClick={() => void cancelSignIn(id)}>
          {t("common:cancel")}
        </Button>
      ) : (
        <Button variant="outline" size="sm" onClick={begin}>
          {t(isSignedIn ? "account.signInAgain" : "own.oauth.signIn")}
        </Button>
      )}
    </div>
  );
}
