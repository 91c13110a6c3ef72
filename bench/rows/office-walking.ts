import { exportNavMesh } from "@recast-navigation/core";
import { GivingWay } from "#src/components/workspace/community/agent-office/walking/giving-way.ts";
import { Walkers } from "#src/components/workspace/community/agent-office/walking/walkers.ts";
import { waysOf } from "#src/components/workspace/community/agent-office/walking/ways.ts";
import { officeFloor } from "../office-floor.ts";
import { type Row, timeOf } from "../row.ts";

const figures = 100;
const frames = 600;

export default {
  name: "100 figures walk through the office, for 10 s",
  unit: "ms",
  reference: "crowd of @recast-navigation/core",
  goal: { ratio: 2 },
  async prepare() {
    const { world, navMesh, query, timeOfCrowd } = await officeFloor(figures);
    const ways = waysOf(exportNavMesh(navMesh), world.noTargetZones);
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
      reference: () =>
        timeOfCrowd(
          walks.map(({ from, to }) => ({ from, to: query.findClosestPoint(to.approach).point })),
          frames,
        ),
    };
  },
} satisfies Row;
