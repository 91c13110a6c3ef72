import { useEffect, useState } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { type AuthChallenge, initAuthChallenge } from "#src/services/account/index.ts";
import { type AskedChallenge, useAuthChallenge } from "#src/stores/auth/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { SliderChallenge } from "./slider-challenge.tsx";
import { TotpChallenge } from "./totp-challenge.tsx";

/** Lets the user pass whatever the cloud wants to see first. Closing it gives up the sign-in that waits. */
export function AuthChallengeDialog() {
  const asked = useAuthChallenge((state) => state.asked);
  // Whoever goes to another page gives it up, too.
  useEffect(() => () => useAuthChallenge.getState().asked?.cancelled(), []);
  return asked && <Challenge key={asked.number} asked={asked} />;
}

/** A new round brings a new challenge, and says why the last one is over. */
type Round = { number: number; why: string };
type Loaded = { round: Round; challenge: AuthChallenge | "failed" };

function Challenge({ asked }: { asked: AskedChallenge }) {
  const { t } = useTranslation(["auth", "common"]);
  const { about, stepUpId, passed, cancelled } = asked;
  const [round, setRound] = useState<Round>({ number: 1, why: "" });
  const [loaded, setLoaded] = useState<Loaded>();
  useEffect(() => {
    if (stepUpId !== undefined) return;
    const { take, end } = ownLife();
    const show = (challenge: Loaded["challenge"]) => void take({ round, challenge }, setLoaded);
    initAuthChallenge(about).then(show, () => show("failed"));
    return end;
  }, [about, stepUpId, round]);
  const challenge = loaded?.round === round ? loaded.challenge : undefined;
  const renew = (why = "") => setRound(({ number }) => ({ number: number + 1, why }));

  const isCode = stepUpId !== undefined || (typeof challenge === "object" && challenge.type === "totp");
  return (
    <Modal
      open
      onClose={cancelled}
      width="max-w-92"
      title={t(isCode ? "loginPage.totpChallenge.title" : "loginPage.challenge.title")}
    >
      {stepUpId !== undefined ? (
        <TotpChallenge proof={{ step_up_id: stepUpId }} onPassed={passed} />
      ) : challenge === undefined ? (
        <Skeleton className="mt-4 h-54" />
      ) : challenge === "failed" ? (
        <div className="grid justify-items-start gap-3">
          <p role="alert">{t("loginPage.challenge.errors.failed")}</p>
          <Button variant="outline" size="sm" onClick={() => renew()}>
            {t("common:retry")}
          </Button>
        </div>
      ) : challenge.type === "totp" ? (
        <TotpChallenge proof={{ challenge_id: challenge.challenge_id }} onPassed={passed} />
      ) : (
        <SliderChallenge
          key={challenge.challenge_id}
          challenge={challenge}
          onPassed={passed}
          why={round.why}
          onRenew={renew}
        />
      )}
    </Modal>
  );
}
