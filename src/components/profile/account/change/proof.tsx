import { KeyRound, Mail, ShieldCheck, Smartphone } from "lucide-react";
import { type ReactNode, useState } from "react";
import { PasswordInput } from "#src/components/auth/password-input.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Field } from "#src/components/ui/input.tsx";
import { InfoPanel, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import type { IdentityChannel } from "#src/services/account/security/index.ts";
import { addressOf, type ChangeState, type ProvenChange } from "#src/stores/account-security/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { formatAccountPhoneVerificationTarget } from "#src/utils/account-phone.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { CodeForm } from "./code-form.tsx";
import { Step, StepProblem } from "./step.tsx";
import { Waiting } from "./waiting.tsx";

const icons = { password: KeyRound, phone: Smartphone, email: Mail };

export function VerificationMethodIcon({ method }: { method: string }) {
  const Icon = Object.hasOwn(icons, method) ? icons[method as keyof typeof icons] : ShieldCheck;
  return <Icon aria-hidden />;
}

/** An address of the account as its other pages show it. */
function shownAddress({ type, masked }: IdentityChannel, phone: string | undefined): string | undefined {
  return type === "phone" ? formatAccountPhoneVerificationTarget(masked, phone, { region: getRegion() }) : masked;
}

/** Another try would end the same way. */
const FINAL: readonly (string | undefined)[] = ["noVerificationMethod", "unsupported"];

type ProofProps = { change: ProvenChange; state: ChangeState };

/** The first steps of every change: whose account it is. Nothing once that is proven. */
export function Proof({ change, state }: ProofProps) {
  const { t } = useTranslation("profile");
  const phone = useAuthStore(({ userInfo }) => userInfo?.phone_number);
  const { step, chosen, busy, problem } = state;
  const said = problem && t(`identifier.errors.${problem.what}`);
  if (step === "loading" || step === "closed") return <SkeletonText lines={3} />;
  if (step === "methods") return <Methods change={change} state={state} phone={phone} />;
  const other = (
    <Button variant="ghost" onClick={change.backToMethods}>
      {t("identifier.otherWay")}
    </Button>
  );
  if (step === "password") {
    return (
      <PasswordForm busy={busy} problem={said} onPassword={(password) => void change.prove(password)} other={other} />
    );
  }
  if (step !== "code" || !chosen) return null;
  return (
    <CodeForm
      target={shownAddress(chosen, phone)}
      address={addressOf(chosen)}
      busy={busy}
      problem={said}
      onCode={(code) => void change.prove(code)}
      onResend={() => void change.resend()}
      other={other}
    />
  );
}

function Methods({ change, state, phone }: ProofProps & { phone: string | undefined }) {
  const { t } = useTranslation("profile");
  const { channels, chosen, busy, problem } = state;
  return (
    <div className="grid gap-3">
      <h3 className="text-small font-semibold">{t("identifier.methodTitle")}</h3>
      {channels.length > 0 && (
        <InfoPanel>
          {channels.map((channel) => (
            <SettingsNavigationRow
              key={channel.id}
              icon={<VerificationMethodIcon method={channel.type} />}
              label={t(`identifier.${channel.type as "password"}`)}
              description={shownAddress(channel, phone)}
              disabled={busy}
              onClick={() => void change.choose(channel)}
            />
          ))}
        </InfoPanel>
      )}
      {problem && (
        <StepProblem>
          {problem.what === "rateLimited" && chosen ? (
            <Waiting address={addressOf(chosen)} />
          ) : (
            t(`identifier.errors.${problem.what}`)
          )}
        </StepProblem>
      )}
      {channels.length === 0 && !FINAL.includes(problem?.what) && (
        <Button variant="outline" className="justify-self-start" onClick={() => void change.restart()}>
          {t("identifier.tryAgain")}
        </Button>
      )}
    </div>
  );
}

type PasswordFormProps = {
  busy: boolean;
  problem: string | undefined;
  onPassword: (password: string) => void;
  other?: ReactNode;
};

export function PasswordForm({ busy, problem, onPassword, other }: PasswordFormProps) {
  const { t } = useTranslation("profile");
  const [password, setPassword] = useState("");
  return (
    <Step
      title={t("identifier.methodTitle")}
      onSubmit={() => password && onPassword(password)}
      actions={
        <>
          <Button type="submit" busy={busy} disabled={!password}>
            {t("identifier.continue")}
          </Button>
          {other}
        </>
      }
    >
      <Field label={t("identifier.passwordLabel")} error={problem}>
        {(control) => (
          <PasswordInput
            {...control}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the step is there for this field
            autoFocus
            autoComplete="current-password"
            value={password}
            onChange={({ target }) => setPassword(target.value)}
          />
        )}
      </Field>
    </Step>
  );
}
