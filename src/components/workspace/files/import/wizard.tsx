import { CircleCheck, CirclePause, CircleX, TriangleAlert } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { AgentContextImportSnapshot, ConflictChoice } from "#shared/agent-context.ts";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { AnimatedEllipsis } from "#src/components/ui/animated-ellipsis.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { setWizard, useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import {
  cancelImport,
  chooseConflict,
  closeWizard,
  confirmStart,
  continueImport,
  grantAndScan,
} from "#src/stores/agent-context/wizard.ts";
import {
  hasWork,
  importErrorMessageKey,
  importProgressView,
  importResultTitleKey,
  scannedCount,
} from "#src/utils/agent-context/import-view.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { ConflictChoices } from "./conflict-choices.tsx";
import { StepDevices } from "./step-devices.tsx";
import { StepIntro } from "./step-intro.tsx";
import { StepPlan } from "./step-plan.tsx";

/** The agent's folder on the device. Only the user has it made anew. */
const GONE = "SOURCE_MISSING";

type Shown = { title: string; body: ReactNode; footer?: ReactNode };
type WizardProps = {
  /** Shows the agent's folder on the device. */
  onBrowse: (agentDir: string) => void;
};

/** Brings an agent's sessions to the device, step by step. Closed, the work goes on. */
export function ContextLibraryImportUi({ onBrowse }: WizardProps) {
  const wizard = useAgentContextImportStore((state) => state.wizard);
  const { title, body, footer } = useStep(onBrowse);
  return (
    <Modal open={wizard.open} onClose={closeWizard} title={title} footer={footer}>
      <ImportErrorNotice />
      {body}
    </Modal>
  );
}

function ImportErrorNotice() {
  const { t } = useTranslation("content");
  const { error, agent, busy } = useAgentContextImportStore((state) => state.wizard);
  if (error === null) return null;
  return (
    <div role="alert" className="mb-3 flex flex-wrap items-center gap-x-2.5 gap-y-2 text-error">
      <TriangleAlert size={16} strokeWidth={1.75} className="shrink-0" aria-hidden />
      <span className="min-w-0 flex-1">{t(importErrorMessageKey(error))}</span>
      {error === GONE && agent && (
        <Button
          variant="outline"
          size="sm"
          disabled={busy}
          onClick={() => void grantAndScan(agent, { recreate: true })}
        >
          {t("contextImport.result.rescan")}
        </Button>
      )}
    </div>
  );
}

function useStep(onBrowse: WizardProps["onBrowse"]): Shown {
  const { t } = useTranslation("content");
  const { step, busy, error } = useAgentContextImportStore((state) => state.wizard);
  const active = useAgentContextImportStore((state) => state.active);
  const [choice, setChoice] = useState<ConflictChoice>("keep_both");
  if (step === "devices")
    return {
      title: t("contextImport.devices.title"),
      body: <StepDevices />,
      footer: (
        <Button variant="outline" onClick={() => setWizard({ step: "intro" })}>
          {t("contextImport.intro.back")}
        </Button>
      ),
    };
  if (step === "scanning") {
    return {
      title: t("contextImport.scanning.title"),
      body: (
        <p role="status" className="pt-1 tabular-nums">
          {t("contextImport.scanning.scanned", { count: scannedCount(active) })}
          <AnimatedEllipsis />
        </p>
      ),
      footer: <StopButton label={t("contextImport.scanning.cancel")} active={active} />,
    };
  }
  if (active && step === "confirm") {
    const close = (
      <Button variant="outline" onClick={closeWizard}>
        {t(hasWork(active) ? "contextImport.confirm.notNow" : "contextImport.confirm.close")}
      </Button>
    );
    if (!hasWork(active)) return { title: t("contextImport.confirm.nothing"), body: null, footer: close };
    return {
      title: t("contextImport.confirm.title"),
      body: <StepPlan plan={active} />,
      footer: (
        <>
          {close}
          <AgreeButton question={active.importId} busy={busy} onClick={() => void confirmStart()}>
            {t("contextImport.confirm.start")}
          </AgreeButton>
        </>
      ),
    };
  }
  if (active && step === "conflict")
    return {
      title: t("contextImport.conflict.title", { count: active.counts.conflict }),
      body: <ConflictChoices value={choice} onChange={setChoice} names={active.conflictSamples} />,
      footer: (
        <>
          <Button variant="outline" onClick={closeWizard}>
            {t("contextImport.confirm.notNow")}
          </Button>
          <AgreeButton question={step} busy={busy} onClick={() => void chooseConflict(choice)}>
            {t("contextImport.confirm.start")}
          </AgreeButton>
        </>
      ),
    };
  if (active && step === "progress") {
    const { settled, total } = importProgressView(active);
    return {
      title: t("contextImport.progress.title", { done: settled, count: total }),
      body: <StepProgress active={active} />,
      footer: <StopButton label={t("contextImport.progress.cancel")} active={active} />,
    };
  }
  if (active && step === "result") return { ...resultOf(active) };
  return {
    title: t("contextImport.entry.title"),
    body: <StepIntro />,
    footer: (
      <Button variant="ghost" onClick={() => setWizard({ step: "devices", error: null })}>
        {t("contextImport.intro.others")}
      </Button>
    ),
  };

  function resultOf(one: AgentContextImportSnapshot): Shown {
    const { status, agent, agentDir } = one;
    const canContinue = ["interrupted", "partial", "failed"].includes(status) && one.planTotal > 0;
    return {
      title: t(importResultTitleKey(status)),
      body: <StepResult active={one} />,
      footer: (
        <>
          {agentDir && one.progress.done > 0 && (
            <Button
              variant="outline"
              onClick={() => {
                closeWizard();
                onBrowse(agentDir);
              }}
            >
              {t("contextImport.result.show")}
            </Button>
          )}
          {canContinue && (
            <Button busy={busy} onClick={() => void continueImport(one)}>
              {t("contextImport.result.continue")}
            </Button>
          )}
          {!canContinue && status !== "completed" && error !== GONE && (
            <Button busy={busy} onClick={() => void grantAndScan(agent, { recreate: one.error?.code === GONE })}>
              {t("contextImport.result.rescan")}
            </Button>
          )}
          {status === "completed" && <Button onClick={closeWizard}>{t("contextImport.confirm.close")}</Button>}
        </>
      ),
    };
  }
}

function StopButton({ label, active }: { label: string; active: AgentContextImportSnapshot | null }) {
  const { t } = useTranslation("content");
  const [isPressed, setPressed] = useState(false);
  const isStopping = isPressed || active?.cancelRequested === true;
  return (
    <Button
      variant="outline"
      disabled={!active || isStopping}
      onClick={() => {
        setPressed(true);
        void cancelImport().finally(() => setPressed(false));
      }}
    >
      {isStopping ? t("contextImport.progress.cancelling") : label}
    </Button>
  );
}

function StepProgress({ active }: { active: AgentContextImportSnapshot }) {
  const { t } = useTranslation("content");
  const { bytesDone, totalBytes, percent, settled, total } = importProgressView(active);
  return (
    <div className="flex flex-col gap-3 pt-2">
      <Progress
        value={percent / 100}
        className="h-2 w-full"
        ariaLabel={t("contextImport.progress.title", { done: settled, count: total })}
      />
      {settled === 0 && bytesDone === 0 ? (
        <p>
          {t("contextImport.progress.preparing")}
          <AnimatedEllipsis />
        </p>
      ) : (
        <p className="tabular-nums">
          {formatBytes(bytesDone)} / {formatBytes(totalBytes)} · {percent}%
        </p>
      )}
      <FailedFiles active={active} />
      <p className="text-footnote">{t("contextImport.progress.goesOn")}</p>
    </div>
  );
}

/** The last of those that didn't arrive, by the names that they have in the agent's folder. */
function FailedFiles({ active: { progress, recentFailures } }: { active: AgentContextImportSnapshot }) {
  const { t } = useTranslation("content");
  if (progress.failed === 0) return null;
  return (
    <>
      <p className="text-warning">{t("contextImport.result.failedCount", { count: progress.failed })}</p>
      <ul className="max-h-30 overflow-y-auto text-footnote text-secondary">
        {recentFailures.map(({ rel }) => (
          <li key={rel} dir="auto" className="wrap-anywhere">
            {rel}
          </li>
        ))}
      </ul>
    </>
  );
}

const RESULT_ICONS = {
  completed: [CircleCheck, "text-success"],
  partial: [TriangleAlert, "text-error"],
  failed: [TriangleAlert, "text-error"],
  interrupted: [CirclePause, "text-rest"],
} as const;

function StepResult({ active }: { active: AgentContextImportSnapshot }) {
  const { t } = useTranslation("content");
  const { status, progress, error, deviceSn } = active;
  const [Icon, look] = RESULT_ICONS[status as keyof typeof RESULT_ICONS] ?? [CircleX, "text-rest"];
  const isSwitched = error?.code === "DEVICE_SWITCHED";
  const told = useAgentContextImportStore(({ wizard }) => wizard.error);
  // All that there is to say stands above already.
  if (status === "failed" && progress.done === 0 && error && error.code === told) return null;
  return (
    <div className="flex items-start gap-3 pt-1">
      <Icon size={20} strokeWidth={1.75} className={`mt-px shrink-0 ${look}`} aria-hidden />
      <div className="flex min-w-0 flex-col gap-1 tabular-nums">
        <p>{t("contextImport.result.arrived", { count: progress.done })}</p>
        <FailedFiles active={active} />
        {isSwitched && <p>{t("contextImport.result.waits", { name: deviceNameOf(deviceSn) })}</p>}
        {status === "failed" && error && <p>{t(importErrorMessageKey(error.code))}</p>}
      </div>
    </div>
  );
}
