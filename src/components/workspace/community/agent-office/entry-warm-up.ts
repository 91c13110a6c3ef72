import { severalAtOnce } from "#shared/several-at-once.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { sortAgentsByCreatedAsc } from "#src/utils/agent-sort.ts";
import { whenIdle } from "#src/utils/when-idle.ts";
import { officeCharacterModelPath, officeCharacterProfilesForTeam } from "./domain/character-profiles.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { officeAssetAddress } from "./infrastructure/scene/asset-address.ts";
import { getAgentOfficeEnabled } from "./preferences.ts";
import { loadOfficeScene } from "./scene-module.ts";

const AT_ONCE = 3;
const MOST_BYTES = 32 * 1024 * 1024;
let preparation: Promise<void> | undefined;

/** What the picture can't begin without: who lives there, how they move, and what most of them sit at. */
const entryAssets = () => [
  "models/agent-office/office-actions.glb",
  ...new Set(
    [
      ...officeCharacterProfilesForTeam(
        sortAgentsByCreatedAsc(useWorkspaceStore.getState().agents).map(({ id }) => id),
      ).values(),
    ].map(officeCharacterModelPath),
  ),
  ...["workstation-desk", "workstation-chair", "meeting-chair-office", "sofa-three-seat"].map(
    (name) => `models/agent-office/furniture/${name}.glb`,
  ),
];
/** Answers that come in have the line and the processor first. */
const mayGoOn = () =>
  document.visibilityState === "visible" && useTurnStateStore.getState().turnStateBySession.size === 0;

async function fetchAhead(paths: readonly string[], atOnce = AT_ONCE): Promise<boolean> {
  let bytes = 0;
  let isWhole = true;
  await severalAtOnce(paths, atOnce, async (path) => {
    isWhole &&= mayGoOn() && bytes <= MOST_BYTES;
    if (!isWhole) return;
    const answer = await fetch(await officeAssetAddress(path), { cache: "force-cache" });
    if (!answer.ok) throw new Error(`office-preload-${answer.status}`);
    bytes += (await answer.arrayBuffer()).byteLength;
  });
  return isWhole;
}

/** Somebody points at the office: what it needs comes while the hand is still on its way. */
export function prepareAgentOfficeEntry(): void {
  if (!getAgentOfficeEnabled() || preparation || !mayGoOn()) return;
  preparation = prepare();
}

/** What failed or was put off is tried again with the next sign. */
async function prepare(atOnce?: number): Promise<void> {
  const [module, assets] = await Promise.allSettled([loadOfficeScene(), fetchAhead(entryAssets(), atOnce)]);
  if (module.status === "rejected" || assets.status === "rejected" || !assets.value) preparation = undefined;
}

/** Long enough after the start that nobody waits for anything else. */
const IDLE_AFTER_MS = 60_000;
interface Connection {
  saveData?: boolean;
  effectiveType?: string;
}
/** A computer that has both to spare, and a line that isn't counted. */
function canWarmUp(): boolean {
  const { connection, deviceMemory, hardwareConcurrency } = navigator as Navigator & {
    connection?: Connection;
    deviceMemory?: number;
  };
  const isSlow = connection?.saveData === true || /2g/.test(connection?.effectiveType ?? "");
  return !isSlow && !(hardwareConcurrency && hardwareConcurrency < 6) && !(deviceMemory && deviceMemory < 8);
}

/** When the page has nothing to do, the office comes nearer: one file after the other. The answer calls it off. */
export function warmOfficeUpAtIdle(): () => void {
  let callOff = () => {};
  const warm = () => {
    const isReady = useWorkspaceStore.getState().agents.length > 0 && getAgentOfficeEnabled() && canWarmUp();
    if (preparation || !isReady || !mayGoOn()) return;
    preparation = prepare(1);
  };
  const timer = setTimeout(() => (callOff = whenIdle(warm)), IDLE_AFTER_MS);
  return () => {
    clearTimeout(timer);
    callOff();
  };
}
