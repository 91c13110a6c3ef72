import { useEffect, useState } from "react";
import type { DesktopUpdateSnapshot, PendingRendererUpdate, UpdatesSnapshot } from "#shared/desktop-update.ts";
import { desktop } from "#src/utils/desktop.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { again } from "#src/services/page/again.ts";

type AppUpdate = Pick<
  DesktopUpdateSnapshot,
  "phase" | "currentVersion" | "update" | "progress" | "installOnQuit" | "error"
>;
export type ShownUpdates = { app: AppUpdate; renderer: PendingRendererUpdate };

const nothing: ShownUpdates = {
  app: { phase: "idle", currentVersion: "", update: null, progress: null, installOnQuit: false, error: null },
  renderer: { pending: false },
};

/** What the host knows of updates; nothing in a browser. */
export function useDesktopUpdateSnapshot(pollMs = 30_000): ShownUpdates {
  const [snapshot, setSnapshot] = useState(nothing);
  useEffect(() => {
    const host = desktop();
    if (!host) return;
    const { isOver, end } = ownLife();
    const show = (next: UpdatesSnapshot) => !isOver() && setSnapshot(next);
    const showRenderer = (renderer: PendingRendererUpdate) =>
      !isOver() && setSnapshot((current) => ({ ...current, renderer }));
    const load = () => {
      // The next answer or event brings what a failed one didn't.
      if (host.getDesktopUpdateSnapshot) host.getDesktopUpdateSnapshot().then(show, () => {});
      else host.getPendingRendererUpdate?.().then(showRenderer, () => {});
    };
    load();
    const ends = [host.onDesktopUpdateChanged?.(show), host.onPendingRendererUpdateChanged?.(showRenderer)];
    const rest = again(pollMs, load);
    return () => {
      end();
      rest();
      for (const end of ends) end?.();
    };
  }, [pollMs]);
  return snapshot;
}

/** A download that can be tried again; an error about the version that runs already is none. */
export const isRetryable = ({ phase, update, currentVersion }: AppUpdate): boolean =>
  phase === "error" && update !== null && update.version !== currentVersion;

const OFFERED: ReadonlySet<string> = new Set(["available", "downloading", "downloaded", "restarting"]);

export const hasActionableUpdate = ({ app, renderer }: ShownUpdates): boolean =>
  renderer.pending || OFFERED.has(app.phase) || isRetryable(app);
