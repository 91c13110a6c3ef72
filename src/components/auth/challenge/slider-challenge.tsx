import { MoveHorizontal, RotateCw } from "lucide-react";
import { type CSSProperties, type FormEvent, useState } from "react";
import { t as translate, useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import {
  type AuthChallenge,
  AuthProxyError,
  type ChallengePass,
  isAuthChallengeRequiredError,
  verifyAuthChallenge,
} from "#src/services/account/index.ts";

type SliderChallengeProps = {
  challenge: AuthChallenge;
  onPassed: (pass: ChallengePass) => void;
  /** Why the last picture is gone. */
  why: string;
  /** Brings another picture. */
  onRenew: (why?: string) => void;
};

const reasons = {
  CHALLENGE_EXPIRED: "auth:loginPage.challenge.errors.expired",
  CHALLENGE_INVALID: "auth:loginPage.challenge.errors.invalid",
  CHALLENGE_TOO_MANY_ATTEMPTS: "auth:loginPage.challenge.errors.tooManyAttempts",
  REQUEST_VALIDATION_FAILED: "auth:errors.requestInvalid",
} as const;

export function formatSliderError(error: unknown): string {
  if (isAuthChallengeRequiredError(error)) return translate("auth:loginPage.challenge.description");
  const { reason, said } = error instanceof AuthProxyError ? error : { reason: "", said: "" };
  const known = Object.entries(reasons).find(([name]) => name === reason)?.[1];
  return known ? translate(known) : said || translate("auth:loginPage.challenge.errors.failed");
}

/** A piece that belongs into the gap of a picture. Mouse, finger and arrow keys move it; letting go is the answer. */
export function SliderChallenge({ challenge, why, onPassed, onRenew }: SliderChallengeProps) {
  const { t } = useTranslation("auth");
  const { width = 320, height = 160, piece = 48, top = 0, background, image } = challenge;
  const [x, setX] = useState(0);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(why);
  const most = width - piece;

  const verify = async () => {
    if (busy || x === 0) return;
    setBusy(true);
    try {
      const { challenge_pass } = await verifyAuthChallenge({ challenge_id: challenge.challenge_id, x });
      onPassed({ challenge_id: challenge.challenge_id, challenge_pass });
    } catch (failure) {
      const isOver = failure instanceof AuthProxyError && /EXPIRED|TOO_MANY/.test(failure.reason);
      if (isOver) return onRenew(formatSliderError(failure));
      setBusy(false);
      setError(formatSliderError(failure));
      setX(0);
    }
  };
  return (
    <form
      className="grid gap-4"
      onSubmit={(event: FormEvent) => {
        event.preventDefault();
        void verify();
      }}
    >
      <p>{t("loginPage.challenge.description")}</p>
      <div
        className="relative overflow-hidden rounded-control bg-fill select-none"
        style={{ aspectRatio: `${width} / ${height}` }}
      >
        <img src={background} alt="" draggable={false} className="size-full" />
        <img
          src={image}
          alt=""
          draggable={false}
          className={cn("absolute", !busy && x === 0 && "transition-[left]")}
          style={{
            left: `${(x / width) * 100}%`,
            top: `${(top / height) * 100}%`,
            width: `${(piece / width) * 100}%`,
          }}
        />
      </div>
      <div className="relative h-10 rounded-control bg-track" style={{ "--at": x / most } as CSSProperties}>
        <span
          aria-hidden
          className="absolute inset-y-0.5 left-[calc(2px+var(--at)*(100%-52px))] grid w-12 place-items-center rounded-[7px] bg-surface text-secondary shadow-sheet dark:bg-fill-hover"
        >
          <MoveHorizontal />
        </span>
        <input
          type="range"
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is there for this field
          autoFocus
          aria-label={t("loginPage.challenge.description")}
          min={0}
          max={most}
          value={x}
          className="absolute inset-0 m-0 size-full cursor-grab appearance-none rounded-control bg-transparent active:cursor-grabbing [&::-webkit-slider-thumb]:h-10 [&::-webkit-slider-thumb]:w-12 [&::-webkit-slider-thumb]:appearance-none"
          onChange={({ target }) => {
            if (busy) return;
            setError("");
            setX(Number(target.value));
          }}
          onPointerUp={() => void verify()}
          onKeyDown={(event) => {
            if (event.key === "Enter") void verify();
          }}
        />
      </div>
      <div className="flex min-h-8 items-center justify-between gap-4">
        <p role="alert" className="text-footnote text-error">
          {error}
        </p>
        <Button variant="ghost" size="icon-sm" aria-label={t("loginPage.challenge.renew")} onClick={() => onRenew()}>
          <RotateCw />
        </Button>
      </div>
    </form>
  );
}
