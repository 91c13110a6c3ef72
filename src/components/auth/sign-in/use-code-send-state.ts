import { useEffect, useRef, useState } from "react";
import { leftOf, type Pause } from "#src/utils/code-pause.ts";
import { runClock } from "#src/utils/clock.ts";

/** Lets one code be sent at a time, and to the same address only after the cloud's pause. `sent` is under way already. */
export function useCodeSendState(sent?: Pause & { to: string }) {
  const inFlight = useRef(false);
  /** When each address may get its next code. */
  const [pauses, setPauses] = useState<Record<string, Pause>>(sent ? { [sent.to]: sent } : {});
  const [now, setNow] = useState(Date.now);
  /** Who got the newest code. It takes the place of all before it. */
  const [holder, setHolder] = useState(sent?.to);

  const isCoolingDown = Object.values(pauses).some((pause) => leftOf(pause, now) > 0);
  useEffect(() => (isCoolingDown ? runClock(1000, () => setNow(Date.now())) : undefined), [isCoolingDown]);

  /** Seconds until this address may get another code. */
  const cooldownFor = (to: string): number => Math.ceil(leftOf(pauses[to], now) / 1000);
  const finish = (to: string, seconds = 0): void => {
    const ended = Date.now();
    inFlight.current = false;
    setPauses((others) => ({ ...others, [to]: { from: ended, until: ended + seconds * 1000 } }));
    setNow(ended);
  };
  return {
    cooldownFor,
    /** Instead of waiting for another code, the one that this address got can be entered. */
    hasCode: (to: string): boolean => holder === to && cooldownFor(to) > 0,
    tryStart: (to: string): boolean => {
      if (inFlight.current || leftOf(pauses[to], Date.now()) > 0) return false;
      inFlight.current = true;
      return true;
    },
    sent: (to: string, seconds: number): void => {
      finish(to, seconds);
      setHolder(to);
    },
    /** No code has come about, or none that is still good. */
    finish,
  };
}
