import {
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { lastFocusOutsideTransientOverlays } from "#src/components/ui/overlay/focus.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { t } from "#src/i18n/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { sessionKey, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { connectionSnapshot, subscribeToConnection } from "./connection-snapshot.ts";
import { type GatePresentation, WorkspaceDisconnectionObserver } from "./disconnection-observer.ts";
import { firmwareOwnsRecovery, useOtaConnectionRecovery } from "./ota-recovery.ts";
import { GateClosed } from "./gate-closed.ts";
import { deviceNameOf } from "./device-name.ts";
import { handoffReconnectFocus } from "./reconnect-focus.ts";
import { useConnectAction } from "./use-connect-action.ts";

const OutageScreen = laterComponent(async () => (await import("./outage-screen.tsx")).OutageScreen);
const UpgradeNotice = laterComponent(async () => (await import("./upgrade-notice.tsx")).UpgradeNotice);

type GateProps = {
  children: ReactNode;
  /** Stands in front of the content instead of the outage screen. */
  recovery?: ReactNode;
};

/** Lets the workspace be used while its device can be reached. What stands behind it lives on untouched. */
export function WorkspaceConnectionGate(props: GateProps) {
  const session = useSyncExternalStore(subscribeSessionEpochBoundary, sessionKey);
  return <SessionConnectionGate key={session} {...props} />;
}

function SessionConnectionGate({ children, recovery }: GateProps) {
  const [{ targetSn, blocked }, setPresentation] = useState<GatePresentation>({ targetSn: null, blocked: false });
  const action = useConnectAction(targetSn);
  const { isRunning, pending } = action;
  const [observer] = useState(() => new WorkspaceDisconnectionObserver(connectionSnapshot, isRunning, setPresentation));
  useEffect(() => {
    observer.observe();
    const end = subscribeToConnection(() => observer.observe());
    return () => {
      end();
      observer.clear();
    };
  }, [observer]);
  // Whoever has lost the network couldn't load it any more.
  useEffect(() => void OutageScreen.load().catch(() => {}), []);
  // An outage that is shown stays while the user tries to connect.
  useEffect(() => {
    if (pending === null) observer.observe();
  }, [observer, pending]);

  const isUpgrading = useDeviceOtaStore((state) => firmwareOwnsRecovery(state, targetSn));
  const isClosed = blocked && !isUpgrading;
  useReturnNotice(targetSn, blocked, action.failure !== null);
  useFocusAcross(isClosed);
  return (
    <div className="relative flex h-full flex-col">
      {isUpgrading && <UpgradeNotice deviceSn={targetSn} />}
      <div className="flex min-h-0 flex-1" inert={isClosed}>
        <GateClosed value={isClosed}>{children}</GateClosed>
      </div>
      {isClosed && (
        <div data-workspace-outage="" className="motion-fade absolute inset-0 z-200 bg-canvas">
          {recovery ?? <OutageScreen deviceSn={targetSn} action={action} />}
        </div>
      )}
    </div>
  );
}

/** Says that a device is back that the user had to wait for, unless its upgrade tells that already. */
function useReturnNotice(deviceSn: string | null, blocked: boolean, hasFailed: boolean): void {
  const phase = useConnectionStore((state) => state.phase);
  const { consumeRecoveryNotification, resetRecoveryNotification } = useOtaConnectionRecovery(deviceSn, phase);
  const awaited = useRef<string>(null);
  const onChange = useEffectEvent((blocked: boolean) => {
    if (blocked === (awaited.current !== null)) return;
    const isBack = !blocked && snMatches(awaited.current, deviceSn);
    awaited.current = blocked ? deviceSn : null;
    if (consumeRecoveryNotification() || !isBack) return;
    notify.success(t("device:outage.back", { device: deviceNameOf(deviceSn) }));
  });
  useEffect(() => onChange(blocked), [blocked]);
  // It may be back before anybody was kept waiting. Its next absence is no part of the upgrade any more.
  const isBack = useConnectionStore(
    (state) => !blocked && state.phase === "connected" && snMatches(state.result?.deviceSn, deviceSn),
  );
  const isUntold = useDeviceOtaStore((state) => state.bySn[canonicalSn(deviceSn) ?? ""]?.completedRecovery);
  useEffect(() => {
    if (isBack && isUntold && deviceSn) useDeviceOtaStore.getState().clearCompletedRecovery(deviceSn);
  }, [isBack, isUntold, deviceSn]);
  useEffect(() => {
    if (hasFailed) resetRecoveryNotification();
  }, [hasFailed, resetRecoveryNotification]);
}

/** A dialog above the page keeps the focus. */
const isCovered = () => document.querySelector("[role='dialog'][data-state='open'],[role='alertdialog']") !== null;

/** Who was writing goes on writing in the same place. */
function useFocusAcross(isClosed: boolean): void {
  useLayoutEffect(() => {
    if (!isClosed) return;
    const before = lastFocusOutsideTransientOverlays();
    if (!isCovered()) handoffReconnectFocus();
    return () => {
      if (!isCovered()) handoffReconnectFocus(before);
    };
  }, [isClosed]);
}
