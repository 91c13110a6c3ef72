import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import { create } from "zustand";
import { useOnceBack } from "#src/components/ui/use-device-back.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { sessionKey, standingNow, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

/** `asked` numbers the questions, of which the value answers one. Since an old one, another look has failed. */
export type Answer = { value?: unknown; hasFailed?: boolean; asked?: number; isOld?: boolean };

/** What was there the last time is shown until the new answer comes. */
export const useAnswers = create<Readonly<Record<string, Answer>>>(() => ({}));
subscribeSessionEpochBoundary(() => useAnswers.setState({}, true));

let questions = 0;

export async function bring(key: string, load: () => Promise<unknown>): Promise<void> {
  const asked = ++questions;
  // What was asked for another account says nothing to this one, though it may come under the same name. Nor does an
  // answer that comes after that to a later question: it may be from before a change.
  const { take } = standingNow(() => (useAnswers.getState()[key]?.asked ?? 0) < asked);
  const tell = (answer: Answer) => take(answer, (told) => useAnswers.setState({ [key]: told }));
  try {
    tell({ value: await load(), asked });
  } catch (error) {
    console.warn("[loading] what a page shows couldn't be loaded:", error);
    const known = useAnswers.getState()[key];
    if (known?.value === undefined) tell({ hasFailed: true });
    else if (!known.isOld) tell({ ...known, isOld: true });
  }
}

export const forget = (key: string): void => useAnswers.setState({ [key]: {} });

export type Wanted = { key: string; load: () => Promise<unknown> };

/**
 * What has broken off with the connection comes by itself once that is back. So does news of what is on show: a change whose
 * answer went with the connection may have been made.
 */
export function useLookOnceBack(wanted: readonly Wanted[]): void {
  useOnceBack(useConnectionStore(selectIsConnected), () => {
    for (const { key, load } of wanted) {
      const { hasFailed, isOld, ...known } = useAnswers.getState()[key] ?? {};
      // Who shows the failure, or the same, may have asked already.
      if (!hasFailed && !isOld) continue;
      useAnswers.setState({ [key]: known });
      void bring(key, load);
    }
  });
}

/** Loads when somebody begins to look. `key` names what is loaded, for whom and from where. */
export function useLoaded<Value>(key: string, load: () => Promise<Value>) {
  const { value, hasFailed = false } = useAnswers((answers) => answers[key]) ?? {};
  const onLook = useEffectEvent((asked: string, _session: string) => bring(asked, load));
  // Who has to sign in again in the middle goes on where they were.
  const session = useSyncExternalStore(subscribeSessionEpochBoundary, sessionKey);
  useEffect(() => void onLook(key, session), [key, session]);
  const retry = () => {
    forget(key);
    void bring(key, load);
  };
  useLookOnceBack([{ key, load }]);
  /** Brings it anew while what is there stays. */
  const refresh = () => bring(key, load);
  return { value: value as Value | undefined, hasFailed, retry, refresh };
}
