import { useEffect, useRef, useState } from "react";

/** Lets one code be sent at a time, and to the same address only after the cloud's pause. */
export function useCodeSendState() {
  const inFlight = useRef(false);
  const last = useRef({ to: "", until: 0 });
  const [sending, setSending] = useState(false);
  const [cooldown, setCooldown] = useState(0);

  const coolingDown = cooldown > 0;
  useEffect(() => {
    if (!coolingDown) return;
    const tick = () => setCooldown(Math.max(0, Math.ceil((last.current.until - Date.now()) / 1000)));
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, [coolingDown]);

  return {
    sending,
    /** Seconds until this address may get another code. */
    cooldownFor: (to: string): number => (to === last.current.to ? cooldown : 0),
    tryStart: (to: string): boolean => {
      const { current } = last;
      if (inFlight.current || (to === current.to && Date.now() < current.until)) return false;
      inFlight.current = true;
      setSending(true);
      return true;
    },
    finish: (to: string, seconds = 0): void => {
      last.current = { to, until: Date.now() + seconds * 1000 };
      inFlight.current = false;
      setCooldown(seconds);
      setSending(false);
    },
  };
}
