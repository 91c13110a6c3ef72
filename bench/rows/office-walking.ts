import { Crowd, exportNavMesh, init, NavMeshQuery } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import {
  OFFICE_FURNITURE_CATALOG,
  townDefaultLayoutV1,
} from "#src/components/workspace/community/agent-office/application/default-layouts.ts";
import { projectTownLayout } from "#src/components/workspace/community/agent-office/application/projection.ts";
import { officeRoomLayout } from "#src/components/workspace/community/agent-office/domain/room-layout.ts";
import {
  navigationCells,
  townWalkableTriangles,
} from "#src/components/workspace/community/agent-office/navigation/walkable.ts";
import { GivingWay } from "#src/components/workspace/community/agent-office/walking/giving-way.ts";
import { Walkers } from "#src/components/workspace/community/agent-office/walking/walkers.ts";
import { waysOf } from "#src/components/workspace/community/agent-office/walking/ways.ts";
import { type Row, timeOf } from "../row.ts";

const figures = 100;
const frames = 600;

export default {
  name: "100 figures walk through the office, for 10 s",
  unit: "ms",
  reference: "crowd of @recast-navigation/core",
  goal: { ratio: 2 },
  async prepare() {
    await init();
    const room = officeRoomLayout(figures);
    const layout = townDefaultLayoutV1(figures);
    const world = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
    const { positions, indices } = townWalkableTriangles(room, world.spatialObjects);
    const mesh = generateSoloNavMesh(positions, indices, navigationCells());
    if (!mesh.success) throw new Error(mesh.error);
    const ways = waysOf(exportNavMesh(mesh.navMesh), world.noTargetZones);
    const query = new NavMeshQuery(mesh.navMesh);
    // Everybody to a seat far away, so that all walk the whole time.
    const walks = world.interactionSlots.slice(0, figures).map((from, index, all) => ({
      id: `figure-${index}`,
      from: query.findClosestPoint(from.approach).point,
      to: all[(index + 47) % all.length]!,
    }));
    const plansTo = (isThere: boolean, revision: number) =>
      new Map(
        walks.map(({ id, from, to }) => [
          id,
          {
            sourceAgentId: id,
            activity: "idle",
            destination: isThere ? to.approach : from,
            revision,
            phase: "approaching" as const,
          },
        ]),
      );
    return {
      ours: () => {
        const walkers = new Walkers(ways);
        const givingWay = new GivingWay();
        walkers.follow(plansTo(false, 1), 0);
        return timeOf(() => {
          walkers.follow(plansTo(true, 2), 100);
          for (let frame = 0; frame < frames; frame++) {
            const now = 100 + (frame * 1000) / 60;
            walkers.arrivals(now);
            givingWay.seen(new Map(walks.map(({ id }) => [id, walkers.stanceOf(id, now)!])), now, ways.aside);
          }
        });
      },
      reference: () => {
        const crowd = new Crowd(mesh.navMesh, { maxAgents: figures, maxAgentRadius: 0.3 });
        for (const { from, to } of walks)
          crowd
            .addAgent(from, { radius: 0.28, height: 1.72, maxSpeed: 1.25, maxAcceleration: 12 })
            .requestMoveTarget(query.findClosestPoint(to.approach).point);
        return timeOf(() => {
          for (let frame = 0; frame < frames; frame++) crowd.update(1 / 60);
        });
      },
    };
  },
} satisfies Row;
