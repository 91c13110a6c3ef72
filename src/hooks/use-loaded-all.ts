import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import { useShallow } from "zustand/react/shallow";
import { sessionKey, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { type Answer, bring, forget, useAnswers, useLookOnceBack, type Wanted } from "./use-loaded.ts";

const NOTHING: Answer = {};

/** Like `useLoaded` for several things at once, however many there are. Answers come in the order of what is wanted. */
export function useLoadedAll(wanted: readonly Wanted[]) {
  const answers = useAnswers(useShallow((known) => wanted.map(({ key }) => known[key] ?? NOTHING)));
  const onLook = useEffectEvent((asked: readonly string[], _session: string) => {
    for (const { key, load } of wanted) if (asked.includes(key)) void bring(key, load);
  });
  const keys = wanted.map(({ key }) => key).join("\n");
  const session = useSyncExternalStore(subscribeSessionEpochBoundary, sessionKey);
  useEffect(() => onLook(keys.split("\n"), session), [keys, session]);
  useLookOnceBack(wanted);
  const retry = () => {
    for (const [at, { key, load }] of wanted.entries()) {
      if (!answers[at]?.hasFailed) continue;
      forget(key);
      void bring(key, load);
    }
  };
  return { answers, retry };
}
