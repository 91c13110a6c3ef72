import { useEffect, useRef, useState } from "react";

const COPIED_MS = 2000;

/** For a button that copies: whether it says so now, which it does for two seconds. */
export function useCopied() {
  const [isCopied, setCopied] = useState(false);
  const timers = useRef(new Set<ReturnType<typeof setTimeout>>());
  useEffect(() => {
    const running = timers.current;
    return () => running.forEach(clearTimeout);
  }, []);
  const takeBack = () => setCopied(false);
  const sayCopied = () => {
    setCopied(true);
    timers.current.add(setTimeout(takeBack, COPIED_MS));
  };
  return { isCopied, sayCopied, takeBack };
}
