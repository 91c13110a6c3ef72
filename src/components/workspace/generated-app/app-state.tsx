import { CircleAlert, CirclePause, Hammer, type LucideIcon, RefreshCw, SearchX } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { failureReason } from "#src/services/local-server/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import type { WakePhase } from "./use-wake-gate.ts";

type AppStateProps = {
  name: string;
  title: string;
  phase: Exclude<WakePhase, "mount">;
  reload: () => Promise<void>;
  onFix: () => Promise<void>;
};

const icons: Record<Exclude<WakePhase, "mount" | "waking">, LucideIcon> = {
  pending: Hammer,
  updating: RefreshCw,
  stopped: CirclePause,
  crashed: CircleAlert,
  broken: CircleAlert,
};

/** What keeps an app from being shown, and what helps. */
export function AppState({ name, title, phase, reload, onFix }: AppStateProps) {
  const { t } = useTranslation(["common", "apps"]);
  const client = useLocalServerClient();
  const [busy, setBusy] = useState<"start" | "fix">();
  const [startError, setStartError] = useState<string>();
  const start = async () => {
    setBusy("start");
    setStartError(undefined);
    await client?.setNasAppLifecycle(name, "start").catch((error: unknown) => setStartError(failureReason(error)));
    // It may have begun although no answer came.
    await reload();
    setBusy(undefined);
  };
  const fix = async () => {
    setBusy("fix");
    await onFix();
    setBusy(undefined);
  };
  if (phase === "waking") {
    return (
      <div
        role="status"
        className="flex h-full flex-col items-center justify-center gap-4 text-footnote text-secondary"
      >
        <Mark state="working" size={30} />
        {t("apps:page.waking", { name: title })}
      </div>
    );
  }
  const texts = {
    pending: { title: t("apps:page.pending", { name: title }), note: t("apps:page.pendingNote") },
    updating: { title: t("apps:page.updating", { name: title }), note: t("apps:page.updatingNote") },
    stopped: { title: t("apps:page.stopped", { name: title }), note: undefined },
    crashed: { title: t("apps:page.crashed", { name: title }), note: t("apps:page.crashedNote") },
    broken: { title: t("apps:page.broken", { name: title }), note: t("apps:page.brokenNote") },
  }[phase];
  const canStart = phase === "stopped" || phase === "crashed";
  const canFix = phase === "crashed" || phase === "broken";
  return (
    <EmptyState
      role="status"
      className="h-full"
      icon={icons[phase]}
      title={texts.title}
      description={startError === undefined ? texts.note : t("apps:page.startFailed", { reason: startError })}
      action={
        (canStart || canFix) && (
          <div className="flex flex-wrap justify-center gap-2">
            {canStart && (
              <Button size="sm" busy={busy === "start"} disabled={!client} onClick={() => void start()}>
                {t("apps:page.start")}
              </Button>
            )}
            {canFix && (
              <Button variant="outline" size="sm" busy={busy === "fix"} onClick={() => void fix()}>
                {t("apps:page.fix")}
              </Button>
            )}
          </div>
        )
      }
    />
  );
}

/** One that the device may have by now. */
export function AppSought() {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <div role="status" aria-label={t("common:loading")} className="grid h-full place-items-center">
      <Mark state="working" size={30} />
    </div>
  );
}

/** Without `onBack` in a window that shows nothing else. */
export function AppGone({ onBack }: { onBack?: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <EmptyState
      className="h-full"
      icon={SearchX}
      title={t("apps:page.gone")}
      action={
        onBack && (
          <Button variant="outline" size="sm" onClick={onBack}>
            {t("apps:page.goneAction")}
          </Button>
        )
      }
    />
  );
}
