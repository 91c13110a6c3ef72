import { Crowd, init, NavMeshQuery } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import {
  OFFICE_FURNITURE_CATALOG,
  townDefaultLayoutV1,
} from "#src/components/workspace/community/agent-office/application/default-layouts.ts";
import { projectTownLayout } from "#src/components/workspace/community/agent-office/application/projection.ts";
import { TownMotionCoordinator } from "#src/components/workspace/community/agent-office/domain/motion-coordinator.ts";
import { officeRoomLayout } from "#src/components/workspace/community/agent-office/domain/room-layout.ts";
import {
  navigationCells,
  townWalkableTriangles,
} from "#src/components/workspace/community/agent-office/navigation/walkable.ts";
import { type Row, timeOf } from "../row.ts";

const figures = 120;
const frames = 600;

export default {
  name: "who of 120 figures in the office may take the next step, for 10 s",
  unit: "ms",
  reference: "crowd of @recast-navigation/core",
  goal: { ratio: 0.5 },
  async prepare() {
    await init();
    const room = officeRoomLayout(figures);
    const layout = townDefaultLayoutV1(figures);
    const { spatialObjects, interactionSlots } = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
    const { positions, indices } = townWalkableTriangles(room, spatialObjects);
    const mesh = generateSoloNavMesh(positions, indices, navigationCells());
    if (!mesh.success) throw new Error(mesh.error);
    const query = new NavMeshQuery(mesh.navMesh);
    const ways = Array.from({ length: figures }, (_, index) => {
      const start = query.findClosestPoint(interactionSlots[index]!.approach).point;
      // Six to a target.
      const group = Math.floor(index / 6);
      const target = query.findClosestPoint(interactionSlots[group * 5]!.approach).point;
      return { id: `figure-${index}`, group: `${group}`, start, target, route: query.computePath(start, target).path };
    });
    return {
      ours: () => {
        const coordinator = new TownMotionCoordinator();
        return timeOf(() => {
          for (let frame = 0; frame < frames; frame++) {
            const now = (frame * 1000) / 60;
            for (const { id, group, start, target, route } of ways) {
              const [x, z] = [
                start.x + ((target.x - start.x) * frame) / frames,
                start.z + ((target.z - start.z) * frame) / frames,
              ];
              const position = { x, y: 0, z };
              coordinator.update(
                { residentId: id, position, target, route, reservationGroup: group, occupiesActivityPoint: false },
                now,
              );
              coordinator.requestStep(id, position, now);
            }
          }
        });
      },
      reference: () => {
        const crowd = new Crowd(mesh.navMesh, { maxAgents: figures, maxAgentRadius: 0.3 });
        for (const { start, target } of ways)
          crowd
            .addAgent(start, { radius: 0.28, height: 1.6, maxSpeed: 1.25, maxAcceleration: 8 })
            .requestMoveTarget(target);
        return timeOf(() => {
          for (let frame = 0; frame < frames; frame++) crowd.update(1 / 60);
        });
      },
    };
  },
} satisfies Row;
