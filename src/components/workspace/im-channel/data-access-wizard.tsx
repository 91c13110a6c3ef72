import { ExternalLink } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useStore } from "zustand";
import { Button } from "#src/components/ui/button.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { openHostedAuthorization } from "#src/services/im-channel/open-authorization.ts";
import { DataAccessSetup, type DataAccessTarget, type DataAccessView } from "#src/stores/im-channel/data-access.ts";
import { prepareStepKey } from "#src/utils/im-channel/data-access.ts";
import { SuccessMark } from "./scan/success-mark.tsx";
import { IMChannelSetupDialog } from "./setup-dialog.tsx";
import { StepFailure } from "./step-failure.tsx";

const STEPS = ["prepare", "allow", "done"] as const;
const PLACES: Record<DataAccessView["step"], number> = { ask: 1, preparing: 1, authorize: 2, failed: 2, done: 3 };

type DataAccessWizardProps = { target: DataAccessTarget; onClose: () => void };

/** Lets an agent read what its owner has at Feishu or WeCom. */
export function DataAccessWizard({ target, onClose }: DataAccessWizardProps) {
  const { t } = useTranslation("imChannel");
  // The channel changes with every step of the device; the set-up stays the one that was opened.
  const [setup] = useState(() => new DataAccessSetup(target));
  useEffect(() => setup.enter(), [setup]);
  const view = useStore(setup.view);
  return (
    <IMChannelSetupDialog
      title={t("dataAccess.title")}
      steps={STEPS.map((id) => ({ id, label: t(`dataAccess.step.${id}`) }))}
      currentStep={PLACES[view.step]}
      onClose={onClose}
    >
      <Step setup={setup} view={view} onClose={onClose} />
    </IMChannelSetupDialog>
  );
}

type StepProps = { setup: DataAccessSetup; view: DataAccessView; onClose: () => void };

function Step({ setup, view, onClose }: StepProps) {
  const { t } = useTranslation("imChannel");
  const { agentName: agent, service } = setup.target;
  const { step, isBusy, end, prepares } = view;
  const alert = <StepFailure view={view} />;
  const stop = (
    <Button variant="outline" disabled={isBusy} onClick={() => void setup.pause()}>
      {t("dataAccess.stop")}
    </Button>
  );
  if (step === "ask") {
    return (
      <>
        <p className="text-small text-secondary">{t("dataAccess.ask", { agent, service })}</p>
        {alert}
        <Buttons>
          <Button busy={isBusy} onClick={() => void setup.begin()}>
            {t("dataAccess.begin")}
          </Button>
        </Buttons>
      </>
    );
  }
  if (step === "preparing") {
    return (
      <>
        <p role="status" className="flex items-center gap-3 text-small text-primary">
          <Mark state="working" />
          {t(`dataAccess.prepare.${prepareStepKey(prepares)}`)}
        </p>
        <p className="mt-2 text-footnote">{t("dataAccess.slow")}</p>
        {alert}
        <Buttons>{stop}</Buttons>
      </>
    );
  }
  if (step === "authorize") return <Authorize setup={setup} view={view} alert={alert} stop={stop} />;
  if (step === "failed") {
    return (
      <>
        <p role="alert" className="text-small text-error">
          {end?.message}
        </p>
        {end?.referenceId && <p className="mt-1 text-footnote">{t("dataAccess.reference", { id: end.referenceId })}</p>}
        {alert}
        {end?.retry !== "hidden" && (
          <Buttons>
            <Button
              variant={end?.retry === "secondary" ? "outline" : "default"}
              busy={isBusy}
              onClick={() => void setup.begin()}
            >
              {t("dataAccess.again")}
            </Button>
          </Buttons>
        )}
      </>
    );
  }
  return (
    <div role="status" className="flex flex-col items-center gap-4 py-3 text-center">
      <SuccessMark />
      <p className="text-small text-primary">{t("dataAccess.done", { agent, service })}</p>
      <Button className="w-full" onClick={onClose}>
        {t("scan.done")}
      </Button>
    </div>
  );
}

type AuthorizeProps = Omit<StepProps, "onClose"> & { alert: ReactNode; stop: ReactNode };

function Authorize({ setup, view: { address, isQuiet, isBusy }, alert, stop }: AuthorizeProps) {
  const { t } = useTranslation("imChannel");
  const { service } = setup.target;
  const [isBlocked, setBlocked] = useState(false);
  const open = async (page: string) => setBlocked(!(await openHostedAuthorization(page)));
  return (
    <>
      <p className="text-small text-secondary">
        {t(address ? "dataAccess.authorize" : "dataAccess.authorizePhone", { service })}
      </p>
      {isQuiet && (
        <p role="status" className="mt-2 text-small text-secondary">
          {t("dataAccess.quiet")}
        </p>
      )}
      {alert}
      {isBlocked && (
        <p role="alert" className="mt-3 text-small text-error">
          {t("hosted.notOpened")}
        </p>
      )}
      <Buttons>
        {stop}
        <Button variant={address ? "outline" : "default"} busy={isBusy} onClick={() => void setup.check()}>
          {t("dataAccess.check")}
        </Button>
        {address && (
          <Button onClick={() => void open(address)}>
            <ExternalLink aria-hidden />
            {t("dataAccess.openService", { service })}
          </Button>
        )}
      </Buttons>
    </>
  );
}

const Buttons = ({ children }: { children: ReactNode }) => (
  <div className="mt-4 flex flex-wrap justify-end gap-2">{children}</div>
);
