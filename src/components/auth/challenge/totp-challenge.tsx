import { type FormEvent, useId, useRef, useState } from "react";
import { t as translate, useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { useComposed } from "#src/hooks/use-composed.ts";
import {
  AuthProxyError,
  type ChallengePass,
  isRateLimitedError,
  verifyTotpChallenge,
} from "#src/services/account/index.ts";
import { BACKUP_CODE_LENGTH, CODE_LENGTH, normalizeBackupCode } from "#src/utils/account-identifiers.ts";
import { CodeField } from "../sign-in/code-field.tsx";

type Proof = { step_up_id: string } | { challenge_id: string };
type TotpChallengeProps = { proof: Proof; onPassed: (pass: ChallengePass) => void };

const idOf = (proof: Proof) => ("step_up_id" in proof ? proof.step_up_id : proof.challenge_id);

/** The code that the user's authenticator shows now. */
export function TotpChallenge({ proof, onPassed }: TotpChallengeProps) {
  const { t } = useTranslation("auth");
  const [code, setCode] = useState("");
  const [error, setError] = useState("");
  const [busy, setBusy] = useState(false);
  const [isBackup, setBackup] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const errorId = useId();

  const verify = async (entered: string) => {
    if (busy) return;
    if (entered.length < (isBackup ? BACKUP_CODE_LENGTH : CODE_LENGTH)) {
      field.current?.focus();
      return setError(t("errors.codeRequired"));
    }
    setBusy(true);
    setError("");
    try {
      const { challenge_pass } = await verifyTotpChallenge({ code: entered, ...proof });
      onPassed({ challenge_id: idOf(proof), challenge_pass });
    } catch (failure) {
      setError(formatTotpError(failure));
      setBusy(false);
      field.current?.select();
    }
  };
  const shared = {
    ref: field,
    autoFocus: true,
    "aria-invalid": error ? (true as const) : undefined,
    "aria-describedby": errorId,
    readOnly: busy,
  };
  const backup = useComposed(code, ({ value }) => setCode(normalizeBackupCode(value)));
  const change = () => {
    setBackup(!isBackup);
    setCode("");
    setError("");
  };
  return (
    <form
      className="grid gap-4"
      onSubmit={(event: FormEvent) => {
        event.preventDefault();
        void verify(code);
      }}
    >
      <p>{t(isBackup ? "loginPage.totpChallenge.backupDescription" : "loginPage.totpChallenge.description")}</p>
      {isBackup ? (
        <Input
          {...shared}
          {...backup}
          aria-label={t("loginPage.totpChallenge.backupCode")}
          autoComplete="off"
          autoCapitalize="characters"
          spellCheck={false}
          className="font-mono"
        />
      ) : (
        <CodeField
          {...shared}
          aria-label={t("signIn.code")}
          value={code}
          onChange={setCode}
          onComplete={(entered) => void verify(entered)}
        />
      )}
      <p id={errorId} role="alert" className="min-h-5 text-footnote text-error">
        {error}
      </p>
      <Button type="submit" busy={busy}>
        {t("loginPage.totpChallenge.confirm")}
      </Button>
      <Button variant="link" size="auto" className="text-footnote" disabled={busy} onClick={change}>
        {t(isBackup ? "loginPage.totpChallenge.useAuthenticator" : "loginPage.totpChallenge.useBackup")}
      </Button>
    </form>
  );
}

export function formatTotpError(error: unknown): string {
  if (isRateLimitedError(error)) return translate("auth:loginPage.totpChallenge.errors.rateLimited");
  const { reason, said } = error instanceof AuthProxyError ? error : { reason: "", said: "" };
  if (reason.toUpperCase() === "CHALLENGE_INVALID") return translate("auth:loginPage.totpChallenge.errors.invalid");
  return said || translate("auth:loginPage.totpChallenge.errors.failed");
}
