import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { t as say, uiLocale, useTranslation } from "#src/i18n/profile.ts";
import { getRecoveryEmailStatus, type RecoveryEmailStatus } from "#src/services/account/security/index.ts";
import { type AddressChangeName, addressChange } from "#src/stores/account-security/index.ts";
import { AddressSteps } from "./change/address-steps.tsx";
import { Proof } from "./change/proof.tsx";
import { DoneView, StepProblem } from "./change/step.tsx";
import { useChange } from "./change/use-change.ts";

/** What is known of it, and a way to look again. */
export const useRecoveryEmail = () => useLoaded("recovery-email", getRecoveryEmailStatus);

const isToCome = (usableAt = "") => Date.parse(usableAt) > Date.now();

function beginningAt(usableAt: string): string {
  const from = Date.parse(usableAt);
  if (Number.isNaN(from)) return say("profile:recoveryEmail.statePending");
  const date = new Intl.DateTimeFormat(uiLocale(), { dateStyle: "medium" }).format(from);
  return say("profile:recoveryEmail.statePendingEffective", { date });
}

/** How the address stands, in few words; nothing where that isn't known. */
export function recoveryEmailRowValue(status: RecoveryEmailStatus | undefined): string | undefined {
  const { state, usableAt = "", maskedEmail } = status ?? {};
  if (state === "none") return say("profile:recoveryEmail.stateNone");
  if (state === "pending" || (state === "verified" && isToCome(usableAt))) return beginningAt(usableAt);
  return state === "verified" ? (maskedEmail ?? say("profile:recoveryEmail.stateActive")) : undefined;
}

/** Where a code can go when the account's usual addresses are out of reach. */
export function RecoveryEmailPage() {
  const [action, setAction] = useState<AddressChangeName>();
  const { value, hasFailed, retry } = useRecoveryEmail();
  const end = () => {
    setAction(undefined);
    retry();
  };
  return (
    <SubViewLayout>
      {action ? (
        <RecoveryEmailFlow key={action} name={action} replaces={value?.state !== "none"} onEnd={end} />
      ) : (
        <Status status={value} hasFailed={hasFailed} onRetry={retry} onAction={setAction} />
      )}
    </SubViewLayout>
  );
}

type StatusProps = {
  status: RecoveryEmailStatus | undefined;
  hasFailed: boolean;
  onRetry: () => void;
  onAction: (name: AddressChangeName) => void;
};

function Status({ status, hasFailed, onRetry, onAction }: StatusProps) {
  const { t } = useTranslation("profile");
  const value = recoveryEmailRowValue(status);
  if (hasFailed)
    return <DataUnavailableState availability="failed" message={t("recoveryEmail.readFailed")} onAction={onRetry} />;
  if (!status) return <SkeletonText lines={2} />;
  const isSet = status.state !== "none";
  return (
    <>
      <p className="text-small text-secondary">{t("recoveryEmail.text")}</p>
      <InfoPanel>
        <ProfileSettingRow
          label={status.maskedEmail ?? t("recoveryEmail.title")}
          description={status.maskedEmail === value ? undefined : value}
          control={
            <>
              {isSet && (
                <Button variant="ghost" size="sm" onClick={() => onAction("no-recovery-email")}>
                  {t("recoveryEmail.remove")}
                </Button>
              )}
              <GhostButton onClick={() => onAction("recovery-email")}>
                {t(isSet ? "recoveryEmail.change" : "recoveryEmail.set")}
              </GhostButton>
            </>
          }
        />
      </InfoPanel>
    </>
  );
}

type FlowProps = { name: AddressChangeName; replaces: boolean; onEnd: () => void };

function RecoveryEmailFlow({ name, replaces, onEnd }: FlowProps) {
  const { t } = useTranslation("profile");
  const [change, state] = useChange(() => addressChange(name));
  const { step, busy, problem, target, usableAt } = state;
  const isRemoval = name === "no-recovery-email";
  if (step === "done") {
    return (
      <DoneView
        title={t(isRemoval ? "recoveryEmail.removed" : "recoveryEmail.successTitle")}
        text={
          !isRemoval &&
          (usableAt && isToCome(usableAt) ? beginningAt(usableAt) : t("recoveryEmail.successText", { target }))
        }
        action={t("identifier.done")}
        onDone={onEnd}
      />
    );
  }
  if (step === "confirm") {
    return busy ? (
      <p role="status" className="text-small text-secondary">
        {t("recoveryEmail.removing")}
      </p>
    ) : (
      <div className="grid justify-items-start gap-3">
        <StepProblem>{problem && t(`identifier.errors.${problem.what}`)}</StepProblem>
        <Button variant="outline" onClick={() => void change.finish()}>
          {t("identifier.tryAgain")}
        </Button>
      </div>
    );
  }
  return (
    <>
      {step === "target" || step === "target-code" ? (
        <AddressSteps
          change={change}
          state={state}
          type="email"
          label={t("recoveryEmail.newAddress")}
          text={replaces && t("recoveryEmail.changeWarning")}
        />
      ) : (
        <Proof change={change} state={state} />
      )}
      <Button
        variant="link"
        size="auto"
        className="justify-self-start text-footnote self-start"
        disabled={busy}
        onClick={onEnd}
      >
        {t("identifier.cancel")}
      </Button>
    </>
  );
}
