import { useEffect, useRef, useState } from "react";

/** Lets one code be sent at a time, and to the same address only after the cloud's pause. `sent` is under way already. */
export function useCodeSendState(sent?: { to: string; until: number }) {
  const inFlight = useRef(false);
  /** When each address may get its next code. */
  const [until, setUntil] = useState<Record<string, number>>(sent ? { [sent.to]: sent.until } : {});
  const [now, setNow] = useState(Date.now);
  /** Who got the newest code. It takes the place of all before it. */
  const [holder, setHolder] = useState(sent?.to);

  const last = Math.max(0, ...Object.values(until));
  const isCoolingDown = last > now;
  useEffect(() => {
    if (!isCoolingDown) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isCoolingDown]);

  /** Seconds until this address may get another code. */
  const cooldownFor = (to: string): number => Math.max(0, Math.ceil(((until[to] ?? 0) - now) / 1000));
  const finish = (to: string, seconds = 0): void => {
    const ended = Date.now();
    inFlight.current = false;
    setUntil((others) => ({ ...others, [to]: ended + seconds * 1000 }));
    setNow(ended);
  };
  return {
    cooldownFor,
    /** Instead of waiting for another code, the one that this address got can be entered. */
    hasCode: (to: string): boolean => holder === to && cooldownFor(to) > 0,
    tryStart: (to: string): boolean => {
      if (inFlight.current || Date.now() < (until[to] ?? 0)) return false;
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
