import { useEffect, useEffectEvent } from "react";
import { useLoadedAll } from "#src/hooks/use-loaded-all.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { bring } from "#src/hooks/use-loaded.ts";
import { isMissingListError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { KINDS } from "./kinds/all.ts";
import type { Home, HomeList } from "./kinds/kind.ts";
import { useThisComputer } from "./this-computer-dialog.tsx";

/** Disks are plugged in, and computers switched on, while somebody looks. */
const LOOK_MS = 10_000;
const LISTS = [...new Set(KINDS.flatMap(({ lists }) => lists))];

/** A device without such a list has nothing of the kind, and won't have it at the next try. */
const unlessTooOld = (list: Promise<unknown>) =>
  list.catch((error: unknown) => {
    if (isMissingListError(error)) return null;
    throw error;
  });

/** Everything at home that a device knows of, and what could still be added. */
export function useHome(client: LocalServerClient | undefined) {
  const here = useThisComputer();
  const wantedOf = (list: HomeList) =>
    client ? [{ key: `at home ${client.deviceSn} ${list.name}`, load: () => unlessTooOld(list.load(client)) }] : [];
  const { answers, retry } = useLoadedAll(LISTS.flatMap(wantedOf));
  const refresh = async (...lists: readonly HomeList[]) => {
    await Promise.all((lists.length > 0 ? lists : LISTS).flatMap(wantedOf).map(({ key, load }) => bring(key, load)));
  };
  const lookAgain = () => void refresh(...LISTS.filter(({ isRestless }) => isRestless));
  useLookAgain(client !== undefined && LOOK_MS, lookAgain);
  const onReturn = useEffectEvent(lookAgain);
  useEffect(() => onFocus(() => onReturn()), []);
  const home: Home = {
    here,
    of: <Value>(list: HomeList<Value>) => (answers[LISTS.indexOf(list)]?.value ?? undefined) as Value | undefined,
    refresh,
  };
  return {
    home,
    isLoading: answers.some(({ value, hasFailed }) => value === undefined && !hasFailed),
    hasFailed: answers.some(({ hasFailed }) => hasFailed),
    retry,
  };
}
