import { expect, test } from "vitest";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../../application/default-layouts.ts";
import type { Point } from "../../domain/geometry.ts";
import { TOWN_OFFICE_ACTIONS } from "../actions.ts";
import { projectTownActivityResources } from "../resources.ts";
import { advanceActivities, nextActivityDeadline } from "./advance.ts";
import { OfficeClock } from "./office-clock.ts";
import { safeIdlePositionForResident } from "./plans.ts";
import { residentArrived, residentLeft, residentWayFailed } from "./reports.ts";
import { beginRequestedAction, moveIntoOffice, resetRuntimeForResourceProjection } from "./sessions.ts";
import {
  initialActivityState,
  TOWN_AMBIENT_HOME_DWELL_MS,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeResident,
  type TownActivityRuntimeState,
} from "./state.ts";

const layout = townDefaultLayoutV1(6);
const resources = projectTownActivityResources({ layout, catalog: OFFICE_FURNITURE_CATALOG }).map((one) => ({
  ...one,
  reachable: true,
}));
const desks = resources.filter(({ capability }) => capability === "workstation.typing");
const actionsById = new Map(TOWN_OFFICE_ACTIONS.map((action) => [action.id, action]));

/** A small office with a clock that the test turns. */
class Office {
  now = 0;
  state: TownActivityRuntimeState = { ...initialActivityState, resources, resourcesReady: true };
  readonly residents = new Map<string, TownActivityRuntimeResident>();
  readonly context: TownActivityRuntimeContext = {
    actions: TOWN_OFFICE_ACTIONS,
    actionsById,
    residentsById: this.residents,
    random: () => 0.5,
    resolveFreeActionTarget: ({ origin }) => origin,
    safeOrigins: [-2, 0, 2].map((x) => ({ x, y: 0, z: 4 })),
  };

  enter(id: string, position: Point, only?: string): void {
    this.residents.set(id, {
      residentId: id,
      capabilitiesReady: true,
      working: false,
      ambientEligible: only !== undefined,
      position,
      supportedActions: TOWN_OFFICE_ACTIONS.map((action) => action.id),
      ambientActionWeights: Object.fromEntries(
        TOWN_OFFICE_ACTIONS.map((action) => [action.id, Number(action.id === only)]),
      ),
    });
  }
  work(id: string, working = true): void {
    this.residents.set(id, { ...this.residents.get(id)!, working });
    this.advance();
  }
  advance(by = 0): void {
    this.now += by;
    this.state = advanceActivities(this.state, this.context, this.now);
  }
  arrive(id: string, slot?: string): boolean {
    const { state, accepted } = residentArrived(this.state, this.context, id, slot, this.now);
    this.state = state;
    this.advance();
    return accepted;
  }
  leave(id: string): boolean {
    const { state, accepted } = residentLeft(this.state, this.context, id, this.now);
    this.state = state;
    this.advance();
    return accepted;
  }
  doing(id: string): string {
    const { activeSession: session, pending } = this.state.residents.get(id)!;
    const waits = pending ? `waits for ${pending.actionId}` : "idle";
    return session ? [session.actionId, session.phase, ...(pending ? [waits] : [])].join(" ") : waits;
  }
}
const players = desks.map((desk, index) => ({ id: `player-${index}`, at: desk.approach }));

test("all desks are taken by players: the nearest one leaves, only that one, and then the work begins", () => {
  const office = new Office();
  for (const { id, at } of players) office.enter(id, at, "gaming");
  office.advance();
  for (const { id } of players) expect(office.arrive(id)).toBe(true);
  const { approach } = desks[4]!;
  office.enter("worker", { ...approach, x: approach.x + 0.3 });
  office.work("worker");
  office.advance(100);
  const leaving = players.filter(({ id }) => office.doing(id).startsWith("gaming leaving"));
  expect([leaving.map(({ at }) => at), office.doing("worker")]).toEqual([[approach], "waits for desk"]);
  office.leave(leaving[0]!.id);
  expect(office.doing("worker")).toBe("desk approaching");
  office.arrive("worker");
  for (let renewed = 0; renewed < 20; renewed++) office.advance(20_000);
  expect(office.doing("worker")).toBe("desk performing");
  office.work("worker", false);
  office.advance(20_000);
  expect([office.doing("worker"), office.leave("worker"), office.doing("worker")]).toEqual([
    "desk leaving",
    true,
    "idle",
  ]);
});

test("a player who gets work walks off first and sits down afterwards; a wish of the user waits while it works", () => {
  const office = new Office();
  office.enter("a", players[0]!.at, "gaming");
  office.advance();
  expect(office.arrive("a", "another slot")).toBe(false);
  expect([office.arrive("a"), office.doing("a"), office.leave("a")]).toEqual([true, "gaming performing", false]);
  office.work("a");
  expect(office.doing("a")).toBe("gaming leaving waits for desk");
  office.now = 5000;
  office.leave("a");
  expect([office.doing("a"), office.state.residents.get("a")!.ambientReadyAt]).toEqual([
    "desk approaching",
    5000 + TOWN_AMBIENT_HOME_DWELL_MS,
  ]);
  const asked = beginRequestedAction(office.state, office.context, "a", "coffee", "user", office.now);
  expect([asked.resolution.status, asked.state.residents.get("a")!.activeSession?.actionId]).toEqual(["wait", "desk"]);
});

test("who can't get there frees the seat at once and tries another; a lost report holds none for ever", () => {
  const office = new Office();
  const { at } = players[0]!;
  office.enter("a", at);
  office.work("a");
  const seat = () => office.state.residents.get("a")!.activeSession?.resourceId;
  const first = seat();
  office.state = residentWayFailed(office.state, office.context, "a", office.now).state;
  expect(office.state.resources.find(({ id }) => id === first)).toMatchObject({
    status: "available",
    reservedBy: null,
  });
  office.advance();
  expect([seat() === first, office.doing("a")]).toEqual([false, "desk approaching"]);
  office.work("a", false);
  for (let looks = 0; looks < 4; looks++) {
    const due = nextActivityDeadline(office.state, office.context);
    if (due < Infinity) office.advance(due - office.now);
  }
  expect(office.state.resources.filter(({ status }) => status !== "available")).toEqual([]);
});

test("new furniture takes everybody's seat, and an agent that is gone leaves none behind", () => {
  const office = new Office();
  for (const { id, at } of players) office.enter(id, at, "gaming");
  office.advance();
  office.residents.delete("player-1");
  office.advance();
  expect(office.state.resources.filter(({ reservedBy }) => reservedBy === "player-1")).toEqual([]);
  const moved = resetRuntimeForResourceProjection(office.state, "moved");
  expect([
    moved.resourcesReady,
    moved.resources.some(({ reservedBy }) => reservedBy),
    [...moved.residents.values()].some(({ activeSession, activePlan }) => activeSession ?? activePlan),
  ]).toEqual([false, false, false]);
  expect(nextActivityDeadline(moved, office.context)).toBe(Infinity);
});

test("when the office changes, all go on with what is still there, and only who used a lost piece looks for another", () => {
  const office = new Office();
  for (const { id, at } of players) office.enter(id, at, "gaming");
  office.advance();
  for (const { id } of players.slice(1)) office.arrive(id);
  const seatOf = (id: string) => office.state.residents.get(id)?.activeSession?.resourceId;
  const [lost, ...kept] = players.map(({ id }) => [id, seatOf(id)!] as const);
  const moved = resources.flatMap((one) =>
    one.id === lost![1] ? [] : [{ ...one, destination: { ...one.destination, x: one.destination.x + 3 } }],
  );
  office.state = moveIntoOffice(office.state, office.context, "moved", moved);
  expect([seatOf(lost![0]), ...kept.map(([id]) => seatOf(id))]).toEqual([undefined, ...kept.map(([, seat]) => seat)]);
  for (const [id, seat] of kept) {
    const place = moved.find((one) => one.id === seat)!;
    expect(office.state.residents.get(id)!.activePlan).toMatchObject({
      destination: place.destination,
      phase: "performing",
    });
    expect(office.state.resources.find((one) => one.id === seat)).toMatchObject({ status: "occupied", occupiedBy: id });
  }
});

test("those without anything to do stand beside each other, spread over the room", () => {
  const office = new Office();
  for (let index = 0; index < 9; index++) office.enter(`a${index}`, { x: 0, y: 0, z: 0 });
  const places = [...office.residents.keys()].map((id) => safeIdlePositionForResident(office.context, id).x);
  expect(places).toEqual([-2, 0, 2, -2.9, -0.9, 1.1, -1.1, 0.9, 2.9]);
});

test("eight hours of sleep, a pause and a clock that is put back are no time at all", () => {
  let source = 1000;
  const clock = new OfficeClock(() => source);
  const after = (step: number) => {
    source += step;
    return clock.now();
  };
  expect([after(4000), after(8 * 3_600_000), after(-3_600_000), after(500)]).toEqual([4000, 4000, 4000, 4500]);
  clock.setPaused(true);
  expect(after(5000)).toBe(4500);
  clock.setPaused(false);
  expect(after(100)).toBe(4600);
});
