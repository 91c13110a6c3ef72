import { CloudOff, LoaderCircle } from "lucide-react";
import { useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as i18nT, useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type ConnectionState, isConnecting, useConnectionStore } from "#src/stores/connection/index.ts";

export type LibraryConnection = "connected" | "connecting" | "failed" | "none";

const selectStatus = ({ phase }: ConnectionState): LibraryConnection =>
  phase === "connected" || phase === "failed" ? phase : isConnecting(phase) ? "connecting" : "none";

export const useContextConnectionStatus = (): LibraryConnection => useConnectionStore(selectStatus);

/** The device that the library shows. It stays while a lost connection to it is being made anew. */
export function useStickyDeviceSn(): string | null {
  const named = useConnectionStore(({ result, targetSn }) => result?.deviceSn ?? targetSn);
  const isRecovering = useConnectionStore(({ connectionIntent }) => connectionIntent !== "connect");
  const last = useRef(named);
  // oxlint-disable-next-line react-hooks/refs -- what was shown before is what stays
  if (named !== null || !isRecovering) last.current = named;
  // oxlint-disable-next-line react-hooks/refs
  return last.current;
}

export const useLibraryClient = (): LocalServerClient | null =>
  useConnectionStore(({ result }) => result?.client ?? null);

export function RetryButton({ className }: { className?: string }) {
  const { t } = useTranslation();
  const reconnect = () => {
    const onBindingRejected = () => notify.error(i18nT("device:connection.bindingRejected"));
    void useConnectionStore.getState().reconnect({ onBindingRejected });
  };
  return (
    <Button variant="outline" size="sm" className={className} data-context-connection-retry="" onClick={reconnect}>
      {t("retry")}
    </Button>
  );
}

/** Above the tree, while the device can't be asked. What was loaded stays below it. */
export function ContextConnectionBanner({ status }: { status: LibraryConnection }) {
  const { t } = useTranslation(["content", "common"]);
  if (status === "connected") return null;
  const isWaiting = status === "connecting";
  const Icon = isWaiting ? LoaderCircle : CloudOff;
  return (
    <div
      role="status"
      data-context-connection-status={status}
      className="mx-1 mb-2 flex shrink-0 items-center gap-2 rounded-control bg-fill px-3 py-2 text-footnote text-secondary"
    >
      <Icon size={14} strokeWidth={1.75} aria-hidden className={isWaiting ? "motion-turn" : ""} />
      <span className="min-w-0 flex-1">
        {t(isWaiting ? "contextLibrary.connection.connecting" : "common:dataState.offlineTitle")}
      </span>
      {status === "failed" && <RetryButton />}
    </div>
  );
}

/** In place of a file, while the device can't be asked. */
export function ContextConnectionPlaceholder() {
  const { t } = useTranslation(["content", "common"]);
  const status = useContextConnectionStatus();
  if (status === "connecting")
    return <EmptyState className="flex-1" icon={LoaderCircle} title={t("contextLibrary.connection.connecting")} />;
  return (
    <EmptyState
      className="flex-1"
      icon={CloudOff}
      title={t(status === "failed" ? "common:dataState.offlineTitle" : "notConnected")}
      action={status === "failed" && <RetryButton />}
    />
  );
}
