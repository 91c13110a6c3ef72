import { useCallback, useEffect, useRef, useState } from "react";

type Held<Quote> = { quote: Quote | undefined; busy: boolean; failure: unknown };

/** A price that the cloud works out. The one before stays in view while a new one is asked for. */
export function usePaymentQuote<Quote>(ask: ((signal: AbortSignal) => Promise<Quote>) | undefined, open: boolean) {
  const [held, setHeld] = useState<Held<Quote>>({ quote: undefined, busy: ask !== undefined, failure: undefined });
  const running = useRef<AbortController>(undefined);
  const load = useCallback(async () => {
    if (running.current || !ask) return;
    const mine = (running.current = new AbortController());
    setHeld(({ quote }) => ({ quote, busy: true, failure: undefined }));
    const settle = (change: Partial<Held<Quote>>) => {
      if (running.current !== mine) return;
      running.current = undefined;
      setHeld((was) => ({ ...was, busy: false, ...change }));
    };
    try {
      settle({ quote: await ask(mine.signal) });
    } catch (failure) {
      settle({ failure });
    }
  }, [ask]);
  useEffect(() => {
    if (!open) return;
    queueMicrotask(() => void load());
    return () => {
      running.current?.abort();
      running.current = undefined;
    };
  }, [load, open]);
  return { ...held, load };
}
