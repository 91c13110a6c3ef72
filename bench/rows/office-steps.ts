import { TownMotionCoordinator } from "#src/components/workspace/community/agent-office/domain/motion-coordinator.ts";
import { officeFloor } from "../office-floor.ts";
import { type Row, timeOf } from "../row.ts";

const figures = 120;
const frames = 600;

export default {
  name: "who of 120 figures in the office may take the next step, for 10 s",
  unit: "ms",
  reference: "crowd of @recast-navigation/core",
  goal: { ratio: 0.5 },
  async prepare() {
    const { world, query, timeOfCrowd } = await officeFloor(figures);
    const { interactionSlots } = world;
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
      reference: () =>
        timeOfCrowd(
          ways.map(({ start, target }) => ({ from: start, to: target })),
          frames,
        ),
    };
  },
} satisfies Row;
