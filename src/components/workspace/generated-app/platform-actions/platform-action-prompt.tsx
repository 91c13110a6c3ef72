import { useEffect, useEffectEvent } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import type { AppPlatformPending } from "#src/services/apps/platform-actions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useAppPlatformPendingQueue } from "./pending-queue.ts";

const AppPlatformActionDialog = laterComponent(
  async () => (await import("./platform-action-dialog.tsx")).AppPlatformActionDialog,
);

type AppPlatformActionPromptProps = {
  client: LocalServerClient | undefined;
  enabled?: boolean;
  /** Asks for this app alone. */
  appName?: string;
  appDisplayName?: (app: string) => string;
  onPendingChange?: (open: readonly AppPlatformPending[]) => void;
};

/** Asks the owner what apps may do, one question at a time. A window has one of these, or it would ask twice. */
export function AppPlatformActionPrompt({
  client,
  enabled = true,
  appName,
  appDisplayName = () => "",
  onPendingChange,
}: AppPlatformActionPromptProps) {
  const { items, open, dismiss, snooze } = useAppPlatformPendingQueue(client, enabled, appName);
  const onChange = useEffectEvent((now: readonly AppPlatformPending[]) => onPendingChange?.(now));
  useEffect(() => onChange(open), [open]);
  const [first] = items;
  if (!client || !enabled || !first) return null;
  return (
    <AppPlatformActionDialog
      client={client}
      pending={first}
      appDisplayName={appDisplayName(first.app)}
      remaining={items.length - 1}
      onDone={() => dismiss(first.id)}
      onLater={() => snooze(first.id)}
    />
  );
}
