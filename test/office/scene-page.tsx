import { EngineStore } from "@babylonjs/core/Engines/engineStore.js";
import type { AbstractMesh } from "@babylonjs/core/Meshes/abstractMesh.js";
import { Mesh } from "@babylonjs/core/Meshes/mesh.js";
import { createRoot } from "react-dom/client";
import "#src/styles.css";
import { townDefaultLayoutV1 } from "#src/components/workspace/community/agent-office/application/default-layouts.ts";
import { specimenTeam, stateAtWork } from "#src/components/workspace/community/agent-office/dev/specimen-team.tsx";
import { officeStationCountForAgents } from "#src/components/workspace/community/agent-office/domain/personalities.ts";
import type { TownSceneAdapter } from "#src/components/workspace/community/agent-office/infrastructure/scene/adapter.ts";
import { AgentOfficeScene } from "#src/components/workspace/community/agent-office/infrastructure/scene/office-scene.tsx";

/** Which office somebody wants to see. */
export interface SceneWish {
  agents: number;
  working?: number;
  hour?: number;
  isReduced?: boolean;
  isSuspended?: boolean;
}
/** What an office holds, so that one sees whether it lets go of it. */
export interface SceneCounts {
  engines: number;
  meshes: number;
  materials: number;
  textures: number;
  lights: number;
  nodes: number;
  /** Meshes that are drawn, each in one stroke, and their triangles with all copies. */
  strokes: number;
  triangles: number;
}

const teamOf = ({ agents, working = 0 }: SceneWish) =>
  specimenTeam(agents, (index) => ({ state: stateAtWork(index, working) }));

const root = createRoot(document.querySelector("#root")!);
const stage = {
  scene: null as TownSceneAdapter | null,
  failures: [] as string[],
  show(wish: SceneWish | null): void {
    if (!wish) stage.scene = null;
    const agents = wish ? teamOf(wish) : [];
    const stationCount = officeStationCountForAgents(agents);
    root.render(
      wish && (
        <div style={{ position: "fixed", inset: 0 }}>
          <AgentOfficeScene
            agents={agents}
            layout={townDefaultLayoutV1(stationCount)}
            stationCount={stationCount}
            hour={wish.hour ?? 12}
            isReduced={wish.isReduced ?? false}
            isSuspended={wish.isSuspended ?? false}
            onAgentSelect={() => {}}
            onPicture={(picture) => void (stage.scene = picture?.scene ?? null)}
            onFailure={(error) => void stage.failures.push(String(error))}
          />
        </div>
      ),
    );
  },
  /** What is drawn under such names. */
  named: (part: string): string[] =>
    EngineStore.Instances.flatMap(({ scenes }) => scenes.flatMap(({ meshes }) => meshes))
      .filter((mesh) => mesh.isEnabled() && mesh.getTotalIndices() > 0 && mesh.name.includes(part))
      .map(({ name }) => name),
  engine: () => EngineStore.Instances[0],
  count(): SceneCounts {
    const engines = EngineStore.Instances;
    const scenes = engines.flatMap((engine) => engine.scenes);
    const sum = (of: "meshes" | "materials" | "textures" | "lights" | "transformNodes") =>
      scenes.reduce((all, scene) => all + scene[of].length, 0);
    const drawn = scenes
      .flatMap(({ meshes }) => meshes)
      .filter((mesh) => mesh.isEnabled() && mesh.getTotalIndices() > 0);
    const copies = (mesh: AbstractMesh) => (mesh instanceof Mesh && mesh.hasThinInstances ? mesh.thinInstanceCount : 1);
    const corners = (mesh: AbstractMesh) => mesh.subMeshes.reduce((all, { indexCount }) => all + indexCount, 0);
    return {
      strokes: drawn.length,
      triangles: drawn.reduce((all, mesh) => all + (copies(mesh) * corners(mesh)) / 3, 0),
      engines: engines.length,
      meshes: sum("meshes"),
      materials: sum("materials"),
      textures: engines.reduce((all, engine) => all + engine.getLoadedTexturesCache().length, 0),
      lights: sum("lights"),
      nodes: sum("transformNodes"),
    };
  },
};
export type Stage = typeof stage;
Object.assign(globalThis, { stage });
