import { expect, test } from "vitest";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { gatherMeeting, officePersonalitiesForAgents, officeStationCountForAgents } from "../domain/personalities.ts";
import { buildActiveAgentPhases, type OfficeAgentState } from "../domain/office-agent.ts";
import { officeRoomLayout } from "../domain/room-layout.ts";
import { createTownActionCatalog, TOWN_OFFICE_ACTIONS, type TownActionDefinition } from "./actions.ts";
import { resolveTownRequestedAction, weightedSelection } from "./choice.ts";
import { advanceOfficeEvents, initialEventSchedule } from "./event-schedule.ts";
import {
  OFFICE_RANDOM_EVENTS,
  officeEventPhaseProgress,
  planTownEventMovements,
  selectParticipants,
} from "./events.ts";
import { createTownFreeActionTargetResolver } from "./free-targets.ts";
import type { TownMovementIntent } from "./movement.ts";
import { activityResidents } from "./residents.ts";
import { TownActivityRuntime } from "./runtime/activity-runtime.ts";
import { reconcileTownAgentDeskAssignments } from "./planner.ts";
import {
  blockTownActivityResource,
  clearTownActivityResourceReservations,
  occupyTownActivityResource,
  projectTownActivityResources,
  releaseTownActivityResource,
  reserveTownActivityResource,
  resolveTownActivityResourceReachability,
  type TownActivityResources,
} from "./resources.ts";
import { sampledPerformDurationMs, transitionTownActivitySession, type TownActivitySession } from "./sessions.ts";

const layout = townDefaultLayoutV1(6);
const catalog = OFFICE_FURNITURE_CATALOG;
const idle = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    id: `a${index}`,
    state: "idle" as OfficeAgentState,
    deskIndex: index,
    characterProfileId: "",
  }));

test("every action has furniture that serves it, and a wrong catalogue doesn't load", () => {
  const places = [...catalog.values()].flatMap(({ activitySlots = [] }) => activitySlots);
  const hasPlace = ({ requirement: wanted }: TownActionDefinition) =>
    wanted.type !== "resource" ||
    places.some(({ capability, surface }) => capability === wanted.capability && surface === wanted.surface);
  expect(TOWN_OFFICE_ACTIONS.filter((action) => !hasPlace(action))).toEqual([]);
  const [first] = TOWN_OFFICE_ACTIONS as [TownActionDefinition];
  const to = (id: string, actionId: string): TownActionDefinition => ({
    ...first,
    id,
    unavailablePolicy: { type: "fallback", actionId },
  });
  const wrong: [TownActionDefinition[], string][] = [
    [[{ ...first, id: "" }], "Invalid town action definition: <empty>"],
    [
      [{ ...first, requirement: { type: "resource", capability: " ", surface: "sit" } }],
      "Invalid town action definition: desk",
    ],
    [[{ ...first, cooldownMs: Number.NaN }], "Invalid town action definition: desk"],
    [[first, first], "Duplicate town action definition id: desk"],
    [[to("a", "b")], "Town action a falls back to missing action b"],
    [[to("a", "b"), to("b", "a")], "Town action fallback cycle detected at a"],
  ];
  for (const [definitions, message] of wrong) expect(() => createTownActionCatalog(definitions)).toThrow(message);
});

test("a place serves one figure after the other, and none whose neighbour is in the way", async () => {
  const projected = projectTownActivityResources({ layout, catalog });
  const [sofa] = projected.filter(({ capability }) => capability === "seat.lounge");
  const { id } = sofa!;
  expect(reserveTownActivityResource(projected, id, "a")).toMatchObject({ ok: false, reason: "blocked" });
  const seen = await resolveTownActivityResourceReachability({
    layout,
    catalog,
    resources: projected,
    origins: [{ x: 0, y: 0, z: 0 }],
    reachability: {
      isReachable: ({ resource }) =>
        resource.capability === "equipment.treadmill" ? Promise.reject(new Error("gone")) : true,
    },
  });
  expect([...new Set(seen.filter(({ reachable }) => !reachable).map(({ capability }) => capability))]).toEqual([
    "equipment.treadmill",
  ]);
  let resources: TownActivityResources = seen;
  const steps: [string, typeof reserveTownActivityResource | typeof blockTownActivityResource, string][] = [
    ["reserved by a", reserveTownActivityResource, "a"],
    ["reserved by a, then b", reserveTownActivityResource, "b"],
    ["reserved by a, then b", reserveTownActivityResource, "b"],
    ["not-reserved", occupyTownActivityResource, "b"],
    ["occupied by a, then b", occupyTownActivityResource, "a"],
    ["occupied by a, then b,c", reserveTownActivityResource, "c"],
    ["reserved by b, then c", releaseTownActivityResource, "a"],
    ["not-owner", releaseTownActivityResource, "a"],
    ["reserved by b", releaseTownActivityResource, "c"],
    ["blocked", blockTownActivityResource, "unreachable"],
    ["blocked", reserveTownActivityResource, "a"],
  ];
  const told = steps.map(([, step, who]) => {
    const result = step(resources, id, who);
    ({ resources } = result);
    if (!result.ok) return result.reason;
    const { status, reservedBy, queue } = result.resource;
    return status === "blocked" ? status : `${status} by ${reservedBy}${queue.length ? `, then ${queue.join()}` : ""}`;
  });
  expect(told).toEqual(steps.map(([state]) => state));
  // Two desks closer to each other than their chairs need.
  const desks = seen.filter(({ capability }) => capability === "workstation.typing").slice(0, 2);
  const close = [
    desks[0]!,
    { ...desks[1]!, clearance: { ...desks[0]!.clearance!, centerX: desks[0]!.clearance!.centerX + 0.5 } },
  ];
  const held = reserveTownActivityResource(close, close[0]!.id, "a").resources;
  expect(reserveTownActivityResource(held, close[1]!.id, "b")).toMatchObject({ reason: "not-owner" });
  expect(clearTownActivityResourceReservations(held).displacedResidentIds).toEqual(["a"]);
});

test("a session goes its way, and only that way", () => {
  const action = { cooldownMs: 50 };
  const session: TownActivitySession = {
    id: "s",
    residentId: "a",
    actionId: "coffee",
    source: "random",
    phase: "reserved",
    createdAt: 0,
    phaseStartedAt: 0,
    performDurationMs: 100,
  };
  const step = (
    from: TownActivitySession,
    event: Parameters<typeof transitionTownActivitySession>[1],
    now: number,
    own = action,
  ) => transitionTownActivitySession(from, event, own, now);
  const after = (result: ReturnType<typeof step>) => (result.ok ? result.session : session);
  const performing = after(step(session, "arrived", 10));
  expect(step(performing, "finish-performance", 109)).toEqual({
    ok: false,
    reason: "minimum-duration",
    possibleAt: 110,
  });
  const leaving = after(step(performing, "finish-performance", 110));
  const resting = after(step(leaving, "left-resource", 120));
  expect([leaving.phase, resting.phase, resting.cooldownUntil]).toEqual(["leaving", "cooldown", 170]);
  expect(step(leaving, "left-resource", 120, { cooldownMs: 0 })).toMatchObject({ session: { phase: "completed" } });
  const sentAway = after(step(performing, { type: "cancel-and-leave", reason: "work" }, 20));
  const gone = after(step(sentAway, "left-resource", 30));
  expect([gone.phase, gone.cancellationReason, gone.endedAt]).toEqual(["cancelled", "work", 30]);
  expect(step(gone, "begin-approach", 40)).toEqual({ ok: false, reason: "terminal" });
  const lasts = (minimumMs: number, maximumMs: number, drawn: number) =>
    sampledPerformDurationMs({ performDuration: { minimumMs, maximumMs } }, () => drawn);
  expect([lasts(3000, 9000, 0.5), lasts(3000, 9000, Number.NaN), lasts(3000, 1000, 1), lasts(-5, 0, 1)]).toEqual([
    6000, 3000, 3000, 0,
  ]);
  expect([
    weightedSelection([{ score: 0 }], () => 0),
    weightedSelection([{ score: 0 }, { score: 1 }], () => 1),
  ]).toEqual([undefined, { score: 1 }]);
});

test("what somebody asks for is found, waited for, replaced or refused", () => {
  const resident = {
    position: { x: 0, y: 0, z: 0 },
    capabilitiesReady: true,
    supportedActions: TOWN_OFFICE_ACTIONS.map(({ id }) => id),
  };
  const free = projectTownActivityResources({ layout, catalog }).map((one) => ({ ...one, reachable: true }));
  const without = (capability: string) => free.filter((one) => one.capability !== capability);
  const ask = (id: string, resources: TownActivityResources, more = {}) => {
    const { status, reason, action, fallbackFromActionId } = resolveTownRequestedAction(
      id,
      { ...resident, ...more },
      TOWN_OFFICE_ACTIONS,
      resources,
      () => {
        throw new Error("nobody knows");
      },
    );
    return [status, reason ?? action?.id, fallbackFromActionId].filter(Boolean).join(" ");
  };
  expect([
    ask("coffee", free),
    ask(
      "coffee",
      free.map((one) => ({ ...one, status: "occupied" as const })),
    ),
    ask("billiards", free),
    ask("barbell", without("equipment.barbell")),
    ask("barbell", free, { supportedActions: ["workout"] }),
    ask("phone", free),
    ask("meeting", free, { capabilitiesReady: false }),
    ask("flying", free),
  ]).toEqual([
    "ready coffee",
    "wait resource-unavailable",
    "skip missing-capability",
    "ready workout barbell",
    "ready workout barbell",
    "skip unsafe-free-space",
    "unsupported meeting",
    "missing-definition",
  ]);
});

test("some smoke and some don't, and meetings come every fourth cycle", () => {
  for (const size of [2, 3, 9]) {
    const smokers = [
      ...officePersonalitiesForAgents(
        idle(size).map(({ id }) => id),
        "today",
      ).values(),
    ].filter(({ smoker }) => smoker);
    expect(smokers.length).toBeGreaterThan(0);
    expect(smokers.length).toBeLessThan(size);
  }
  const meeting = (count: number, cycle: number) => gatherMeeting(idle(count), cycle, 1).map(({ slot }) => slot);
  expect([meeting(7, 0), meeting(1, 4), meeting(7, 4), meeting(7, 5)]).toEqual([[], [], [0, 1, 2], []]);
});

test("desks and states: the first claim wins, and what waits for the user is shown first", () => {
  const desks = (...claims: (number | undefined)[]) => [
    ...reconcileTownAgentDeskAssignments(
      claims.map((deskIndex, index) => ({ id: `a${index}`, ...(deskIndex === undefined ? {} : { deskIndex }) })),
    ).values(),
  ];
  expect([desks(3, 3, 200), desks(...Array<undefined>(121).fill(undefined)).length]).toEqual([[3, 0, 1], 120]);
  expect([119, 120, -1, 2.5].map((deskIndex) => officeStationCountForAgents([{ deskIndex }]))).toEqual([120, 6, 6, 6]);
  const sessions = ["s1", "s2", "s3", "s4"];
  const phases = { s1: { phase: "tool", toolName: "" }, s2: { phase: "clarify" }, s3: { phase: "unheard of" } };
  expect(
    buildActiveAgentPhases(
      new Map(sessions.map((id) => [id, "generating"])),
      new Map([
        ["s1", "a"],
        ["s2", "a"],
        ["s3", "b"],
        ["s4", "c"],
      ]),
      new Map(Object.entries(phases)),
    ),
  ).toEqual(
    new Map([
      ["a", { state: "clarify" }],
      ["c", { state: "thinking" }],
    ]),
  );
});

test("a parcel is received inside, by somebody idle, who lets go of it for work", () => {
  const room = officeRoomLayout(6);
  const agents = idle(6);
  const resolve = createTownFreeActionTargetResolver({
    layout,
    catalog,
    safeOrigins: [{ x: 0, y: 0.02, z: 3 }],
    navigation: { resolveReachablePoint: ({ candidates }) => candidates[0] },
  });
  const busy = agents.map((agent, index) => (index ? { ...agent, state: "thinking" as const } : agent));
  const input = { agents: busy, room, darkMode: false, random: () => 0 };
  const running = advanceOfficeEvents(initialEventSchedule, input, 90_000);
  expect(running.active).toMatchObject({ eventId: "delivery", participantIds: ["a0"] });
  const base = agents.map(({ id }): TownMovementIntent => ({
    sourceAgentId: id,
    activity: "lounge",
    destination: { x: 3, y: 0.02, z: 0 },
    revision: 7,
  }));
  const [movement] = planTownEventMovements([running.active!], busy, base, resolve);
  expect(movement).toMatchObject({ sourceAgentId: "a0", revision: 8, activity: "delivery" });
  const { x, z } = movement!.destination;
  expect([Math.abs(x) < room.roomWidth / 2, z < room.roomDepth / 2, z > room.roomDepth / 2 - 2.5]).toEqual([
    true,
    true,
    true,
  ]);
  const nowBusy = agents.map((agent) => ({ ...agent, state: "tool" as const }));
  expect(planTownEventMovements([running.active!], nowBusy, base, resolve)).toEqual([]);
  expect(selectParticipants({ id: "rain", minAgents: 1 }, nowBusy, () => 0)).toEqual([]);
  const rain = { ...running.active!, eventId: "rain" as const };
  // The rain is watched by who has nothing to do.
  const runtime = new TownActivityRuntime();
  const positionOf = () => ({ x: 0, y: 0, z: 0 });
  runtime.setResidents(
    activityResidents(agents, { actions: TOWN_OFFICE_ACTIONS, cycle: 0, meetingRooms: 1, positionOf }),
  );
  expect(
    [base, [...runtime.plans().values()]].map((plans) => planTownEventMovements([rain], busy, plans, resolve).length),
  ).toEqual([0, 1]);
  const [delivery] = OFFICE_RANDOM_EVENTS;
  expect([-5, 22_000, 1e9].map((elapsed) => officeEventPhaseProgress(delivery!, elapsed))).toEqual([
    { complete: false, phaseIndex: 0, phaseElapsedMs: 0 },
    { complete: false, phaseIndex: 1, phaseElapsedMs: 0 },
    { complete: true, phaseIndex: 2, phaseElapsedMs: 0 },
  ]);
});
