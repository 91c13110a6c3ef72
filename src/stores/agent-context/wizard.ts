import { trackContextEvent } from "#src/services/tracking/index.ts";
import type { AgentContextImportSnapshot, AgentId, ConflictChoice } from "#shared/agent-context.ts";
import { isActive, isTerminal, parseImportErrorCode } from "#src/utils/agent-context/import-view.ts";
import { cancelOnConnection, connectionFor, prepareOnConnection, startOnConnection } from "./connection.ts";
import { applySnapshot, stepOf } from "./imports.ts";
import { closedWizard, host, isAvailable, isOnConnected, now, set, setWizard, type WizardStep } from "./state.ts";

/** The dialog in which the user brings an agent's sessions to the device. */

/** The plan that was taken back last. It still seems to wait for a yes until the host has ended it. */
let takenBack: string | undefined;

const isWaiting = (one: AgentContextImportSnapshot | null): one is AgentContextImportSnapshot =>
  one?.status === "awaiting_confirm" && one.importId !== takenBack;

/** Nobody has agreed to the plan. Whoever opens the wizard before that is done begins anew. */
function takeBack({ importId }: AgentContextImportSnapshot): void {
  takenBack = importId;
  void cancelOnConnection(importId).then(
    (ended) => ended && applySnapshot(ended),
    () => {},
  );
}

/** An import of this agent that was cut, and that the user can still bring to its end. */
export const cutImportOf = (
  imports: readonly AgentContextImportSnapshot[],
  agent: AgentId,
): AgentContextImportSnapshot | undefined =>
  imports.find((one) => one.agent === agent && one.status === "interrupted" && !one.settled && isOnConnected(one));

export function openWizard(agent: AgentId | null = null): void {
  if (!isAvailable()) return;
  trackContextEvent("tolv_context_agentimport");
  const { active, wizard } = now();
  // Only one runs at a time. Whoever wants to begin another sees how far this one is.
  if (!active || !isActive(active)) if (followRunning()) return;
  if (active && (isActive(active) || isWaiting(active)))
    return setWizard({ open: true, step: stepOf(active, wizard.step), agent: active.agent });
  if (wizard.busy) return setWizard({ open: true });
  set({ active: null, wizard: { ...closedWizard, open: true, agent } });
  void host()
    ?.probe?.()
    .then((probe) => set({ probe }))
    .catch(() => {});
}

/** A backup may have begun by itself. */
function followRunning(): boolean {
  const running = now().imports.find((one) => isActive(one) && isOnConnected(one));
  if (!running) return false;
  set({ active: running });
  setWizard({ open: true, step: stepOf(running, "progress"), agent: running.agent, error: null, busy: false });
  return true;
}

/** The work goes on without it. */
export function closeWizard(): void {
  const { active } = now();
  setWizard({ open: false, busy: false });
  if (isWaiting(active)) takeBack(active);
}

const apply = (one: AgentContextImportSnapshot | undefined) => one && applySnapshot(one, { follow: true });

/** Shows what comes of it; `step` is where the user is when it fails. */
async function attempt(step: WizardStep, work: () => Promise<AgentContextImportSnapshot | undefined>): Promise<void> {
  if (now().wizard.busy) return;
  setWizard({ busy: true, error: null });
  try {
    const one = await work();
    // The plan came after the user had turned away.
    if (one && isWaiting(one) && !now().wizard.open) return takeBack(one);
    apply(one);
    setWizard({ busy: false });
  } catch (error) {
    const code = parseImportErrorCode(error);
    if (code === "IMPORT_IN_PROGRESS" && followRunning()) return;
    console.warn("[agent-context-import] action failed:", code);
    const { active, wizard } = now();
    const shown = active && isTerminal(active) && step !== "intro" ? stepOf(active, wizard.step) : step;
    setWizard({ busy: false, error: code, step: shown });
  }
}

export function grantAndScan(agent: AgentId, { recreate = false } = {}): Promise<void> {
  if (now().wizard.busy) return Promise.resolve();
  trackContextEvent("tolv_context_agentimportclick");
  set({ active: null });
  setWizard({ open: true, step: "scanning", agent });
  return attempt("intro", async () => {
    await host()?.setConsent?.("granted");
    return prepareOnConnection({ agent, recreate });
  });
}

export function confirmStart(): Promise<void> {
  const { active } = now();
  if (!isWaiting(active)) return Promise.resolve();
  if (active.counts.conflict > 0) {
    setWizard({ step: "conflict", error: null });
    return Promise.resolve();
  }
  return attempt("confirm", () => startOnConnection(active));
}

export function chooseConflict(choice: ConflictChoice): Promise<void> {
  const { active } = now();
  return isWaiting(active) ? attempt("conflict", () => startOnConnection(active, choice)) : Promise.resolve();
}

/** Also while something is under way, which then ends as cancelled. */
export async function cancelImport(importId = now().active?.importId): Promise<void> {
  if (importId === undefined) return;
  try {
    apply(await cancelOnConnection(importId));
  } catch (error) {
    setWizard({ error: parseImportErrorCode(error) });
  }
}

export function continueImport(one: AgentContextImportSnapshot): Promise<void> {
  set({ active: one });
  setWizard({ open: true, step: "progress", agent: one.agent });
  return attempt("result", async () => host()?.continue?.({ ...(await connectionFor(one)), importId: one.importId }));
}
