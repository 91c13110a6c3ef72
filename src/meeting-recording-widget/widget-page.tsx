import { useEffect, useState } from "react";
import { isMeetingRecordingPresenceActive, type MeetingRecordingPresence } from "#shared/meeting-recording.ts";
import { RecordingCapsule } from "../components/workspace/meeting/recording/recording-capsule.tsx";
import { desktop } from "../utils/desktop.ts";

const TICK_MS = 250;
const LOOK_MS = 1000;
const heard = { levels: [0, 0, 0, 0, 0] as readonly number[] };
const levels = () => heard.levels;

type State = MeetingRecordingPresence & { at: number };

/** The host tells the time once a second at most. Between two words it goes on by itself. */
function useElapsed(state: State | undefined): number {
  const [now, setNow] = useState(() => Date.now());
  const runs = state?.phase === "recording";
  useEffect(() => {
    if (!runs) return undefined;
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(timer);
  }, [runs]);
  return state ? state.elapsedMs + (runs ? Math.max(0, now - state.at) : 0) : 0;
}

/** No browser tells when the user moves its window. What happens within the first look was the host. */
function useToldPlace(): void {
  useEffect(() => {
    const tell = desktop()?.meetingRecordingWidget?.moved;
    if (!tell) return undefined;
    let known: string | undefined;
    const look = () => {
      const place = { x: window.screenX, y: window.screenY };
      const now = JSON.stringify(place);
      if (known !== undefined && known !== now) tell(place);
      known = now;
    };
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, []);
}

export function WidgetPage() {
  const [state, setState] = useState<State>();
  const bridge = desktop()?.meetingRecordingWidget;
  useEffect(() => {
    const offState = bridge?.onState?.((presence) => setState({ ...presence, at: Date.now() }));
    const offLevels = bridge?.onLevels?.((now) => (heard.levels = now));
    bridge?.ready?.();
    return () => {
      offState?.();
      offLevels?.();
    };
  }, [bridge]);
  const elapsedMs = useElapsed(state);
  useToldPlace();
  const { phase = "idle" } = state ?? {};
  if (!isMeetingRecordingPresenceActive(phase)) return <div className="h-dvh bg-elevated" />;
  return (
    <div className="grid h-dvh place-items-center overflow-hidden bg-elevated text-primary">
      <RecordingCapsule
        phase={phase}
        elapsedMs={elapsedMs}
        levels={levels}
        unfolded
        onShow={() => bridge?.command?.("show-main")}
        onTogglePause={() => bridge?.command?.("toggle-pause")}
        onFinish={() => bridge?.command?.("finish")}
        onDiscard={() => bridge?.command?.("discard")}
      />
    </div>
  );
}
