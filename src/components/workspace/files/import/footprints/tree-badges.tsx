import { LoaderCircle, RotateCw } from "lucide-react";
import { type ReactNode, useCallback } from "react";
import { AGENT_CONTEXT_AGENT_IDS } from "#shared/agent-context.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { retryBackup } from "#src/stores/agent-context/footprints.ts";
import { isAvailable, useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import type { NodeRow, TreeGuide } from "../../library/tree/rows.ts";
import { groupDeviceSources, sourceFailureText, type SourceRowStatus, statusOf } from "./source-status.ts";

const OFF: TreeGuide = {
  textKey: "contextImport.footprints.tree.off",
  actionKey: "contextImport.footprints.tree.offAction",
};
const NO_AGENT: TreeGuide = {
  textKey: "contextImport.footprints.tree.noAgent",
  actionKey: "contextImport.footprints.tree.noAgentAction",
};

export function footprintsTreeGuide(input: { footprints: boolean; enabled: boolean; connectedCount: number }) {
  if (!input.footprints || input.connectedCount > 0) return undefined;
  return input.enabled ? NO_AGENT : OFF;
}

export function useFootprintsGuide(): TreeGuide | undefined {
  return useAgentContextImportStore(({ syncSettings, autoBackup }) =>
    footprintsTreeGuide({
      footprints: isAvailable() && syncSettings !== null,
      enabled: autoBackup?.enabled === true,
      connectedCount: Object.values(syncSettings?.connected ?? {}).filter(Boolean).length,
    }),
  );
}

/** What is to be seen of an agent's backup beside its folder. */
export function footprintsTreeBadge(status: SourceRowStatus) {
  if (status.kind === "failed") return { state: "failed", failure: status.failure } as const;
  const isBusy = ["scanning", "syncing", "waiting", "stopping"].includes(status.kind);
  return isBusy ? ({ state: "syncing" } as const) : undefined;
}

/** Beside the folder of each agent of this computer; where that isn't in view, beside the root. */
export function useSourceBadges(deviceSn: string | null): (row: NodeRow) => ReactNode {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const state = useAgentContextImportStore();
  return useCallback(
    ({ root, isRoot, expanded, path }: NodeRow) => {
      if (root.kind !== "local-context" || !state.autoBackup?.enabled) return null;
      const { own } = groupDeviceSources(state.deviceSources?.sources ?? [], state.autoBackup);
      const isMeant = isRoot ? () => !expanded : (agentDir: string | undefined) => agentDir === path;
      const badges = AGENT_CONTEXT_AGENT_IDS.filter((agent) => isMeant(own[agent]?.agent_dir)).flatMap((agent) => {
        const found = footprintsTreeBadge(statusOf(state, agent, deviceSn));
        return found ? [{ agent, ...found }] : [];
      });
      const badge = badges.find(({ state }) => state === "failed") ?? badges[0];
      if (!badge) return null;
      if (badge.state === "syncing")
        return (
          <span role="img" aria-label={t("contextImport.footprints.tree.syncing")} className="shrink-0 text-rest">
            <LoaderCircle size={14} strokeWidth={1.75} className="motion-turn" aria-hidden />
          </span>
        );
      const failure = sourceFailureText(badge.failure);
      const text = t(failure.key, failure.with);
      return (
        <>
          <span role="img" aria-label={text} title={text} className="mx-1 size-1.5 shrink-0 rounded-xs bg-error" />
          <button
            type="button"
            tabIndex={-1}
            aria-label={common("retry")}
            title={common("retry")}
            className="grid size-6.5 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-active hover:text-primary"
            onClick={(event) => {
              // The row itself would open.
              event.stopPropagation();
              retryBackup(badge.agent, badge.failure.code);
            }}
          >
            <RotateCw size={14} strokeWidth={1.75} aria-hidden />
          </button>
        </>
      );
    },
    [state, deviceSn, t, common],
  );
}
