import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { publicAsset } from "#src/utils/public-asset.ts";
import { useSceneModule } from "./agent-office-page.tsx";
import { officeCharacterModelPath, officeCharacterProfileForSelection } from "./domain/character-profiles.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { getAgentOfficeEnabled } from "./preferences.ts";

const AT_ONCE = 3;
let preparation: Promise<void> | undefined;

/** What the picture can't begin without: who lives there, how they move, and what most of them sit at. */
const entryAssets = () => [
  "models/agent-office/office-actions.glb",
  ...new Set(
    useWorkspaceStore
      .getState()
      .agents.map(({ id }) => officeCharacterModelPath(officeCharacterProfileForSelection(id))),
  ),
  ...["workstation-desk", "workstation-chair", "meeting-chair-office", "sofa-three-seat"].map(
    (name) => `models/agent-office/furniture/${name}.glb`,
  ),
];
/** Answers that come in have the line and the processor first. */
const mayGoOn = () =>
  document.visibilityState === "visible" && useTurnStateStore.getState().turnStateBySession.size === 0;

async function fetchAhead(paths: readonly string[]): Promise<boolean> {
  const waiting = [...paths];
  const work = async () => {
    for (let path = waiting.shift(); path; path = waiting.shift()) {
      if (!mayGoOn()) return false;
      const answer = await fetch(publicAsset(path), { cache: "force-cache" });
      if (!answer.ok) throw new Error(`office-preload-${answer.status}`);
      await answer.arrayBuffer();
    }
    return true;
  };
  return (await Promise.all(Array.from({ length: AT_ONCE }, work))).every(Boolean);
}

/** Somebody points at the office: what it needs comes while the hand is still on its way. */
export function prepareAgentOfficeEntry(): void {
  if (!getAgentOfficeEnabled() || preparation || !mayGoOn()) return;
  preparation = prepare();
}

/** What failed or was put off is tried again with the next sign. */
async function prepare(): Promise<void> {
  const [module, assets] = await Promise.allSettled([useSceneModule.load(), fetchAhead(entryAssets())]);
  if (module.status === "rejected" || assets.status === "rejected" || !assets.value) preparation = undefined;
}
