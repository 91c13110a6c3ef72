import { randomFrom } from "#shared/random.ts";
import {
  isOfficeLayoutPayload,
  type AgentOfficeLayout,
  type TownLayoutCloudPayload,
} from "#src/components/workspace/community/agent-office/application/layout-wire.ts";
import { exchange, type OfficeCloud } from "#src/components/workspace/community/agent-office/layouts/exchange.ts";
import {
  officeFromRecord,
  officeOf,
  payloadOf,
} from "#src/components/workspace/community/agent-office/layouts/furnished.ts";
import {
  emptyShelf,
  type Shelf,
  withoutLayout,
  withSaved,
} from "#src/components/workspace/community/agent-office/layouts/shelf.ts";
import type { Mix } from "./run.ts";

const STEPS = 40;
class Refused extends Error {}

/** What somebody has put into an office: by its place one tells one version from the other. */
const plant = { id: "plant", definitionId: "catalog:plant-succulent", rotationY: 0, position: { x: 0, y: 0.02, z: 0 } };
const contentOf = ({ payload: { objects } }: Pick<AgentOfficeLayout, "payload">) =>
  Math.round(objects.find(({ id }) => id === plant.id)!.position.x * 100);

/** Both offices of the house, for a small team and for the largest one. */
const houses = [6, 120].flatMap((agentCount) =>
  ["town-default-v1", "town-default-v2"].map((id) => ({ id, team: { agentCount, stationCount: agentCount } })),
);
type House = (typeof houses)[number];
/** So seldom they are furnished offices: that takes a while. */
const FURNISHED_EVERY = 50;
const withPlant = ({ id, team }: House): TownLayoutCloudPayload | undefined => {
  const office = officeOf(id, emptyShelf, team);
  return payloadOf({ ...office, objects: [...office.objects, plant] }, team);
};
const onlyPlant: TownLayoutCloudPayload = {
  schema_version: 1,
  objects: [{ id: plant.id, definition_id: plant.definitionId, position: plant.position, rotation_y: 0 }],
  rugs: [],
  lights: [],
};

/** A cloud without a network, with its rules: revisions, and nothing that comes back. */
function cloudWith(trouble: () => "none" | "lost" | "unanswered") {
  const held = new Map<string, AgentOfficeLayout>();
  let [activeId, next] = ["", 0];
  const run = async <T>(work: () => T): Promise<T> => {
    const what = trouble();
    if (what === "lost") throw new Error("lost");
    await Promise.resolve();
    const answer = work();
    if (what === "unanswered") throw new Error("unanswered");
    return structuredClone(answer);
  };
  const known = (id: string, revision: number) => {
    const one = held.get(id);
    if (!one) throw new Refused("gone");
    if (one.revision !== revision) throw new Refused("stale");
    return one;
  };
  const cloud: OfficeCloud = {
    list: () => run(() => ({ layouts: [...held.values()], activeId })),
    create: ({ name, payload: own, sourceId }) =>
      run(() => {
        if (!isOfficeLayoutPayload(own)) throw new Error("That is no office");
        const id = `cloud-${next++}`;
        const at = "2026-01-01";
        const made: AgentOfficeLayout = {
          id,
          name,
          payload: own,
          ...(sourceId && { source_layout_id: sourceId }),
          is_system: false,
          is_default: false,
          deletable: true,
          editable: true,
          schema_version: 1,
          revision: 1,
          created_at: at,
          updated_at: at,
        };
        held.set(id, made);
        return made;
      }),
    update: (id, revision, { name, payload: own }) =>
      run(() => {
        const now = { ...known(id, revision), name, payload: own, revision: revision + 1 };
        held.set(id, now);
        return now;
      }),
    activate: (id) => run(() => void (activeId = held.has(id) ? id : activeId)),
    remove: (id, revision) => run(() => held.delete(known(id, revision).id)),
    refusalOf: (error) => (error instanceof Refused ? (error.message as "gone" | "stale") : undefined),
  };
  return { cloud, held };
}

/**
 * Two computers furnish, save and delete offices at once, are killed, and lose requests and answers. What somebody saved last
 * and nobody who had seen it replaced or deleted is there in the end, on both.
 */
export const mix: Mix = {
  times: 2000,
  play: async (seed, print) => {
    const random = randomFrom(seed);
    let isCalm = false;
    const isAlone = seed % 2 === 0;
    const house = seed % FURNISHED_EVERY === 0 ? houses[(seed / FURNISHED_EVERY) % houses.length] : undefined;
    const furnished = house ? withPlant(house) : onlyPlant;
    if (!furnished) return "the office of the house can't be kept";
    const payload = (content: number): TownLayoutCloudPayload => ({
      ...furnished,
      objects: furnished.objects.map((one) =>
        one.id === plant.id ? { ...one, position: { ...plant.position, x: content / 100 } } : one,
      ),
    });
    const { cloud, held } = cloudWith(() => {
      const chance = isCalm ? 9 : random(10);
      return chance === 0 ? "lost" : chance === 1 ? "unanswered" : "none";
    });
    const alive = new Set<number>();
    const listed = (all: readonly number[]) => all.toSorted((left, right) => left - right).join();
    const computers = [0, 1].map(() => {
      let shelf: Shelf = emptyShelf;
      const hand = {
        get: () => shelf,
        // As it is written and read again.
        change: (change: (now: Shelf) => Partial<Shelf>) => {
          shelf = JSON.parse(JSON.stringify({ ...shelf, ...change(shelf) })) as Shelf;
        },
      };
      return { ...hand, isKept: async () => {}, isOurs: () => true, isHeld: () => false };
    });
    let content = 1;
    for (let step = 0; step < STEPS; step++) {
      const at = isAlone ? 0 : random(2);
      const computer = computers[at]!;
      const { layouts } = computer.get();
      const one = layouts.length ? layouts[random(layouts.length)] : undefined;
      const act = random(6);
      if (act === 0 && one) {
        alive.delete(contentOf(one.record));
        computer.change((shelf) => withoutLayout(shelf, one.record.id));
        print?.(`${at} deletes ${one.record.name} ${contentOf(one.record)}`);
      } else if (act <= 2 && (one ?? layouts.length < 4)) {
        const isNew = !one || random(3) === 0;
        if (!isNew) alive.delete(contentOf(one.record));
        const name = isNew ? "Ours" : one.record.name;
        const saved = { id: isNew ? undefined : one.record.id, name, payload: payload(content), sourceId: "first" };
        alive.add(content);
        computer.change((shelf) => withSaved(shelf, saved, "2026-01-02"));
        print?.(`${at} saves ${name} ${content}${isNew ? "" : ` over ${contentOf(one.record)}`}`);
        content++;
      } else {
        const how = await exchange(computer, cloud).then(
          () => "meets the cloud",
          (error: Error) => `meets the cloud: ${error.message}`,
        );
        print?.(`${at} ${how}: ${[...held.values()].map(contentOf).join()}`);
      }
    }
    isCalm = true;
    for (let round = 0; round < 8; round++) for (const computer of computers) await exchange(computer, cloud);
    const found = [
      [...held.values()].map(contentOf),
      ...computers.map((computer) => computer.get().layouts.map(({ record }) => contentOf(record))),
    ];
    const strange = house && [...held.values()].find((one) => typeof officeFromRecord(one, house.team) === "string");
    if (strange) return `${contentOf(strange)} can't be lived in`;
    const lost = [...alive].filter((one) => !found[0]!.includes(one));
    if (lost.length) return `${listed(lost)} is lost`;
    if (new Set(found.map(listed)).size > 1) return `they differ: ${found.map(listed).join(" / ")}`;
    // Where both work on what one of them hasn't heard of yet, an old version may stay beside the new one.
    return isAlone && found[0]!.length > alive.size
      ? `${listed(found[0]!)} are there, not ${listed([...alive])}`
      : undefined;
  },
};
