import { ExternalLink } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useStore } from "zustand";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input } from "#src/components/ui/input.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { openHostedAuthorization } from "#src/services/im-channel/open-authorization.ts";
import { HostedSetup, type HostedTarget, type HostedView } from "#src/stores/im-channel/hosted/setup.ts";
import { platformDisplayName } from "#src/utils/im-channel/presentation.ts";
import { SecretField } from "../secret-field.tsx";
import { SuccessMark } from "../scan/success-mark.tsx";
import { IMChannelSetupDialog } from "../setup-dialog.tsx";
import { StepFailure } from "../step-failure.tsx";

type HostedWizardProps = {
  target: Omit<HostedTarget, "way">;
  /** To a bot whose keys the user has. */
  onType: () => void;
  onClose: () => void;
};

/** Connects an agent through a bot that the cloud holds: the makers' own, or one that is made for the user. */
export function HostedWizard({ target, onType, onClose }: HostedWizardProps) {
  const [way, setWay] = useState<HostedTarget["way"]>("official");
  const change = () => setWay(way === "official" ? "managed" : "official");
  return <Attempt key={way} target={{ ...target, way }} onOtherWay={change} onType={onType} onClose={onClose} />;
}

const STEPS = { official: ["allow", "done"], managed: ["form", "allow", "done"] } as const;
const stepOf = ({ step }: HostedView): "form" | "allow" | "done" => {
  if (step === "connected") return "done";
  return step === "form" ? "form" : "allow";
};

type AttemptProps = Omit<HostedWizardProps, "target"> & { target: HostedTarget; onOtherWay: () => void };

function Attempt({ target, onOtherWay, onType, onClose }: AttemptProps) {
  const { t } = useTranslation("imChannel");
  const [setup] = useState(() => new HostedSetup(target));
  useEffect(() => setup.enter(), [setup]);
  const view = useStore(setup.view);
  const { way } = target;
  const platform = platformDisplayName(target.platform);
  const steps: readonly ReturnType<typeof stepOf>[] = STEPS[way];
  const isOpen = !target.replaces && view.step !== "connected" && !(view.isBusy && view.step === "checking");
  /** An agent has one bot at a time, so what is under way ends first. */
  const endAnd = async (next: () => void) => {
    if (await setup.cancel()) next();
  };
  const callOff = (next: () => void) => () => void endAnd(next);
  return (
    <IMChannelSetupDialog
      title={t("hosted.title", { platform })}
      steps={steps.map((id) => ({ id, label: t(`hosted.step.${id}`) }))}
      currentStep={steps.indexOf(stepOf(view)) + 1}
      onClose={onClose}
    >
      <Step setup={setup} onCallOff={callOff(onClose)} onDone={onClose} />
      {isOpen && (
        <div className="mt-5 flex flex-wrap gap-x-4 gap-y-1 border-t border-line pt-3">
          {(way === "managed" || view.offersOwn) && (
            <Button variant="ghost" size="sm" className="-ml-3" disabled={view.isBusy} onClick={callOff(onOtherWay)}>
              {t(way === "official" ? "hosted.own" : "hosted.official")}
            </Button>
          )}
          <Button variant="ghost" size="sm" className="-ml-3" disabled={view.isBusy} onClick={callOff(onType)}>
            {t("hosted.type")}
          </Button>
        </div>
      )}
    </IMChannelSetupDialog>
  );
}

type StepProps = { setup: HostedSetup; onCallOff: () => void; onDone: () => void };

function Step({ setup, onCallOff, onDone }: StepProps) {
  const { t } = useTranslation("imChannel");
  const view = useStore(setup.view);
  const { step, isBusy, failure } = view;
  const platform = platformDisplayName(setup.target.platform);
  const agent = setup.target.agentName;
  const alert = <StepFailure view={view} />;
  if (step === "connected") {
    return (
      <div role="status" className="flex flex-col items-center gap-4 py-3 text-center">
        <SuccessMark />
        <p className="text-small text-primary">{t("hosted.done", { agent, platform })}</p>
        <Button className="w-full" onClick={onDone}>
          {t("scan.done")}
        </Button>
      </div>
    );
  }
  if (step === "form") return <BotForm setup={setup} alert={alert} />;
  if (step === "appToken") return <AppToken setup={setup} alert={alert} onCallOff={onCallOff} />;
  if (step === "waiting") return <Waiting setup={setup} view={view} alert={alert} onCallOff={onCallOff} />;
  if (isBusy || !failure) {
    return (
      <p role="status" className="flex items-center gap-3 text-small text-secondary">
        <Mark state="working" />
        {t("hosted.checking", { platform })}
      </p>
    );
  }
  return (
    <>
      {alert}
      {step !== "unavailable" && (
        <div className="mt-4 flex justify-end">
          <Button onClick={() => void setup.again()}>{t("hosted.again")}</Button>
        </div>
      )}
    </>
  );
}

type WaitingProps = { setup: HostedSetup; view: HostedView; alert: ReactNode; onCallOff: () => void };

function Waiting({ setup, view: { address, pairCode, isBusy }, alert, onCallOff }: WaitingProps) {
  const { t } = useTranslation("imChannel");
  const [isBlocked, setBlocked] = useState(false);
  const { way, platform: config, agentName: agent } = setup.target;
  const platform = platformDisplayName(config);
  const open = async () => {
    setup.touch();
    setBlocked(!(await openHostedAuthorization(address ?? "")));
  };
  return (
    <>
      <p className="text-small text-secondary">{t(`hosted.waiting.${way}`, { platform, agent })}</p>
      {pairCode && <p className="mt-2 text-small text-secondary">{t("hosted.pairCode", { code: pairCode })}</p>}
      {!address && <p className="mt-2 text-small text-secondary">{t("hosted.noAddress", { platform })}</p>}
      {alert}
      {isBlocked && (
        <p role="alert" className="mt-3 text-small text-error">
          {t("hosted.notOpened")}
        </p>
      )}
      <div className="mt-4 flex flex-wrap justify-end gap-2">
        <Button variant="outline" disabled={isBusy} onClick={onCallOff}>
          {t("hosted.callOff")}
        </Button>
        <Button disabled={!address || isBusy} onClick={() => void open()}>
          <ExternalLink aria-hidden />
          {t("hosted.open", { platform })}
        </Button>
      </div>
    </>
  );
}

/** Where Slack has the keys that it asks for. */
function SlackConsole() {
  const { t } = useTranslation("imChannel");
  return (
    <Button asChild variant="outline" size="sm" className="mt-3">
      <a href="https://api.slack.com/apps" target="_blank" rel="noreferrer">
        <ExternalLink aria-hidden />
        {t("hosted.open", { platform: t("platform.name.slack") })}
      </a>
    </Button>
  );
}

type FormProps = { setup: HostedSetup; alert: ReactNode };

/** What is typed stands only here, until the cloud has taken it. */
function BotForm({ setup, alert }: FormProps) {
  const { t } = useTranslation("imChannel");
  const { isBusy } = useStore(setup.view);
  const kind = setup.target.platform.id === "slack" ? "slack" : "telegram";
  const [botName, setBotName] = useState(setup.target.agentName);
  const [token, setToken] = useState("");
  const [isChecked, setChecked] = useState(false);
  const required = (value: string) => (isChecked && !value.trim() ? t("hosted.required") : undefined);
  return (
    <form
      autoComplete="off"
      onSubmit={(event) => {
        event.preventDefault();
        setChecked(true);
        if (!botName.trim() || (kind === "slack" && !token.trim())) return;
        void setup.open({ botName, ...(kind === "slack" && { configToken: token }) });
      }}
    >
      <p className="text-small text-secondary">{t(`hosted.formIntro.${kind}`)}</p>
      <Field label={t("hosted.botName")} error={required(botName)} className="mt-3">
        {(control) => (
          <Input
            {...control}
            value={botName}
            maxLength={64}
            autoComplete="off"
            onChange={({ target }) => setBotName(target.value)}
          />
        )}
      </Field>
      {kind === "slack" && <SlackConsole />}
      {kind === "slack" && (
        <SecretField label={t("hosted.configToken")} error={required(token)} value={token} onChange={setToken} />
      )}
      {alert}
      <div className="mt-4 flex justify-end">
        <Button type="submit" busy={isBusy}>
          {t("hosted.make")}
        </Button>
      </div>
    </form>
  );
}

function AppToken({ setup, alert, onCallOff }: FormProps & { onCallOff: () => void }) {
  const { t } = useTranslation("imChannel");
  const { isBusy } = useStore(setup.view);
  const [token, setToken] = useState("");
  return (
    <form
      autoComplete="off"
      onSubmit={(event) => {
        event.preventDefault();
        void setup.giveAppToken(token);
      }}
    >
      <p className="text-small text-secondary">{t("hosted.appTokenIntro")}</p>
      <SlackConsole />
      <SecretField label={t("hosted.appToken")} value={token} placeholder="xapp-…" onChange={setToken} />
      {alert}
      <div className="mt-4 flex flex-wrap justify-end gap-2">
        <Button variant="outline" disabled={isBusy} onClick={onCallOff}>
          {t("hosted.callOff")}
        </Button>
        <Button type="submit" busy={isBusy} disabled={!token.trim()}>
          {t("hosted.finish")}
        </Button>
      </div>
    </form>
  );
}
