import type { ExclusionsView } from "#shared/bridge/memory-calls.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { desktop } from "#src/utils/desktop.ts";

export type Excluded = "process" | "title";

/** Programs are known by the names of their files. */
export const appName = (name: string): string => name.charAt(0).toUpperCase() + name.slice(1);

/** What the user has left out, on every computer of the account. */
export function useExclusions() {
  const { t } = useTranslation("memory");
  const owner = usePortableMemoryStore(({ snapshot }) => snapshot?.accountId);
  const memory = desktop()?.portableMemory;
  const {
    value: lists,
    hasFailed,
    retry,
    refresh,
  } = useLoaded(`left out of the memory of ${owner}`, async (): Promise<ExclusionsView | null> =>
    owner === undefined ? null : ((await memory?.getExclusions?.(owner)) ?? null),
  );
  /** Answers whether it is so now. */
  const after = async (change: (account: string) => Promise<unknown> | undefined): Promise<boolean> => {
    try {
      if (owner === undefined || (await change(owner)) === undefined) throw new Error("unavailable");
      await refresh();
      return true;
    } catch {
      notify.error(t("exclusions.failed"));
      return false;
    }
  };
  return {
    lists,
    hasFailed,
    retry,
    add: (type: Excluded, value: string) => after((account) => memory?.changeExclusion?.(type, "add", value, account)),
    remove: (type: Excluded, value: string) =>
      after((account) => memory?.changeExclusion?.(type, "remove", value, account)),
    switchGroup: (type: Excluded, isOn: boolean) =>
      after((account) => memory?.setExclusionGroupEnabled?.(type, isOn, account)),
  };
}
