import { trackContextEvent } from "#src/services/tracking/index.ts";
import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import { Listeners } from "#shared/listeners.ts";
import { isActive, isTerminal } from "#src/utils/agent-context/import-view.ts";
import { useContextTreeStore } from "../context-library/store.ts";
import { host, isOnConnected, now, set, type WizardStep } from "./state.ts";

const OUTCOMES: Readonly<Record<string, string>> = { completed: "success", failed: "fail", partial: "fail" };

/** Imports that have just come to an end, in whatever way. */
export const importEnded = new Listeners<[AgentContextImportSnapshot]>();

export function stepOf({ status }: AgentContextImportSnapshot, current: WizardStep): WizardStep {
  if (status === "scanning") return "scanning";
  if (status === "awaiting_confirm") return current === "conflict" ? current : "confirm";
  return status === "importing" ? "progress" : "result";
}

/** Takes what the host says of an import. Later words count, in whatever order they come. */
export function applySnapshot(one: AgentContextImportSnapshot, { follow = false } = {}): void {
  const before = now().imports.find(({ importId }) => importId === one.importId);
  if (before && before.updatedAt > one.updatedAt) return;
  set(({ imports, active, wizard }) => {
    // The scan that the wizard has just begun is known by its agent alone.
    const isItsScan = !active && wizard.open && wizard.step === "scanning" && wizard.agent === one.agent;
    const isFollowed = follow || active?.importId === one.importId || (isItsScan && isActive(one));
    const others = imports.filter(({ importId }) => importId !== one.importId);
    return {
      imports: [one, ...others].toSorted((a, b) => b.createdAt - a.createdAt),
      ...(isFollowed && { active: one }),
      ...(isFollowed && wizard.open && { wizard: { ...wizard, step: stepOf(one, wizard.step), agent: one.agent } }),
    };
  });
  if (!isTerminal(one) || before?.status === one.status) return;
  // One that had ended before this page knew of it was told then.
  const outcome = before && OUTCOMES[one.status];
  if (outcome) trackContextEvent(`tolv_context_agentimport${outcome}`);
  // Its files are there now; whoever looks at the folder sees them.
  if (isOnConnected(one)) useContextTreeStore.getState().revalidate();
  importEnded.tell(one);
}

export async function refresh(): Promise<void> {
  const listed = await host()?.list?.();
  if (!listed) return;
  const { imports } = listed;
  set(({ active }) => ({
    imports,
    active: imports.find(({ importId }) => importId === active?.importId) ?? imports.find(isActive) ?? active,
  }));
}

/** An import of which nothing needs to be remembered. */
export async function discard(importId: string): Promise<void> {
  await host()?.remove?.(importId);
  set(({ imports }) => ({ imports: imports.filter((one) => one.importId !== importId) }));
}
