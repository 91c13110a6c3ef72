import { Globe, LoaderCircle } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { BrowserTarget } from "../workspace-state.ts";
import { useLiveView } from "./use-live-view.ts";

const RETRIES = 3;
const RETRY_MS = 2000;

type LiveTabProps = { target: BrowserTarget; deviceSn: string | undefined };

/** A tab of the device's browser. When the picture breaks off, it is asked for again a few times. */
export function LiveTab(tab: LiveTabProps) {
  const [{ attempt, failures }, setAttempt] = useState({ attempt: 0, failures: 0 });
  return (
    <LiveScreen
      key={attempt}
      {...tab}
      isLastTry={failures >= RETRIES}
      onShown={() => setAttempt({ attempt, failures: 0 })}
      onFailed={() => setAttempt({ attempt: attempt + 1, failures: failures + 1 })}
      onRetry={() => setAttempt({ attempt: attempt + 1, failures: 0 })}
    />
  );
}

type LiveScreenProps = LiveTabProps & {
  isLastTry: boolean;
  onShown: () => void;
  onFailed: () => void;
  onRetry: () => void;
};

function LiveScreen({ target, deviceSn, isLastTry, onRetry, ...told }: LiveScreenProps) {
  const { t } = useTranslation("chat");
  const screen = useRef<HTMLDivElement>(null);
  const state = useLiveView(screen, target, deviceSn);
  const isTrying = state === "connecting" || (state === "failed" && !isLastTry);
  const onShown = useEffectEvent(told.onShown);
  const onFailed = useEffectEvent(told.onFailed);
  useEffect(() => {
    if (state === "shown") onShown();
    if (state !== "failed" || isLastTry) return;
    const timer = setTimeout(() => onFailed(), RETRY_MS);
    return () => clearTimeout(timer);
  }, [state, isLastTry]);
  return (
    <div className="relative min-h-0 flex-1 bg-code">
      <div
        ref={screen}
        role="application"
        aria-label={t("beside.browser")}
        className="absolute inset-0 [&_canvas]:mt-0!"
      />
      {isTrying && (
        <p
          role="status"
          className="absolute inset-0 flex items-center justify-center gap-2 text-footnote text-secondary"
        >
          <LoaderCircle className="size-4 animate-spin" strokeWidth={1.75} aria-hidden />
          {t("liveBrowser.connecting")}
        </p>
      )}
      {!isTrying && state !== "shown" && (
        <EmptyState
          icon={Globe}
          title={t(`liveBrowser.${state}`)}
          className="absolute inset-0 bg-surface"
          action={
            state !== "unavailable" && (
              <Button variant="outline" size="sm" onClick={onRetry}>
                {t("liveBrowser.again")}
              </Button>
            )
          }
        />
      )}
    </div>
  );
}
