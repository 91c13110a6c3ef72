import { Listeners } from "#shared/listeners.ts";
import type { Point } from "../../domain/geometry.ts";
import type { TownLayout } from "../../domain/layout-record.ts";
import type { TownFurnitureCatalog } from "../../modules/furniture.ts";
import { TOWN_OFFICE_ACTIONS, type TownActionCatalog } from "../actions.ts";
import type { TownActionResolution } from "../choice.ts";
import { createTownFreeActionTargetResolver, type TownActivityNavigationPort } from "../free-targets.ts";
import type { TownMovementIntent } from "../movement.ts";
import {
  projectTownActivityResources,
  resolveTownActivityResourceReachability,
  type TownActivityReachabilityPort,
} from "../resources.ts";
import { advanceActivities, nextActivityDeadline } from "./advance.ts";
import { OfficeClock } from "./office-clock.ts";
import { idlePlanForResident } from "./plans.ts";
import { residentArrived, residentLeft, residentWayFailed, type TownActivityReport } from "./reports.ts";
import { beginRequestedAction, cancelActiveSession, moveIntoOffice } from "./sessions.ts";
import {
  initialActivityState,
  layoutResourceKey,
  residentInputKey,
  residentRuntime,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeResident,
  type TownActivityRuntimeState,
} from "./state.ts";

export interface TownActivityOffice {
  layout: TownLayout;
  catalog: TownFurnitureCatalog;
  /** Floor in the middle of the room, from which every seat must be within reach. */
  safeOrigins: readonly Point[];
  reachability: TownActivityReachabilityPort;
  navigation: TownActivityNavigationPort;
}
export interface TownActivityRuntimeOptions {
  actions?: TownActionCatalog;
  random?: () => number;
  clock?: OfficeClock;
}

/** Often enough that a computer which slept is noticed. */
const LONGEST_TIMER_MS = 5000;

/** Keeps the state, its one timer and those who watch it. */
export class TownActivityRuntime {
  #state: TownActivityRuntimeState = initialActivityState;
  #context: TownActivityRuntimeContext;
  readonly #clock: OfficeClock;
  readonly #watchers = new Listeners();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #plans: ReadonlyMap<string, TownMovementIntent> = new Map();
  #isPaused = false;
  #isOpen = false;
  #nextLayoutKey: string | undefined;

  constructor({
    actions = TOWN_OFFICE_ACTIONS,
    random = Math.random,
    clock = new OfficeClock(),
  }: TownActivityRuntimeOptions = {}) {
    this.#clock = clock;
    this.#context = {
      actions,
      actionsById: new Map(actions.map((action) => [action.id, action])),
      residentsById: new Map(),
      random,
      resolveFreeActionTarget: () => undefined,
      safeOrigins: [],
    };
  }

  get state(): TownActivityRuntimeState {
    return this.#state;
  }
  /** Where everybody is to go, by agent id. */
  plans = (): ReadonlyMap<string, TownMovementIntent> => this.#plans;
  subscribe = (watcher: () => void): (() => void) => {
    return this.#watchers.add(watcher);
  };

  /** Life goes on in the office that stands until it is known what can be reached in the new one. */
  async setOffice({ layout, catalog, safeOrigins, reachability, navigation }: TownActivityOffice): Promise<void> {
    const key = layoutResourceKey(layout);
    if (key === (this.#nextLayoutKey ?? this.#state.layoutKey)) return;
    this.#nextLayoutKey = key;
    const resources = await resolveTownActivityResourceReachability({
      layout,
      catalog,
      resources: projectTownActivityResources({ layout, catalog }),
      origins: safeOrigins,
      reachability,
    });
    if (this.#nextLayoutKey !== key) return;
    this.#nextLayoutKey = undefined;
    this.#context = {
      ...this.#context,
      safeOrigins,
      resolveFreeActionTarget: createTownFreeActionTargetResolver({ layout, catalog, safeOrigins, navigation }),
    };
    this.#commit((state) => moveIntoOffice(state, this.#context, key, resources));
  }

  setResidents(residents: readonly TownActivityRuntimeResident[]): void {
    const key = residentInputKey(residents);
    if (key === this.#state.plannedResidentRosterKey) return;
    this.#context = {
      ...this.#context,
      residentsById: new Map(residents.map((resident) => [resident.residentId, resident])),
    };
    this.#commit((state) => ({ ...state, plannedResidentRosterKey: key }));
  }

  /** While nobody looks, or furniture is being moved, the office's time stands still. */
  setPaused(isPaused: boolean): void {
    if (this.#isPaused === isPaused) return;
    this.#isPaused = isPaused;
    this.#clock.setPaused(isPaused);
    this.#commit((state) => state);
  }

  markResidentArrived = (residentId: string, interactionSlotId?: string): boolean =>
    this.#report((state, now) => residentArrived(state, this.#context, residentId, interactionSlotId, now));
  markResidentLeft = (residentId: string): boolean =>
    this.#report((state, now) => residentLeft(state, this.#context, residentId, now));
  markResidentWayFailed = (residentId: string, isShut = false): boolean =>
    this.#report((state, now) => residentWayFailed(state, this.#context, residentId, now, isShut));

  /** What the user wishes somebody to do. */
  requestAction(residentId: string, actionId: string, source = "user"): TownActionResolution {
    let resolution: TownActionResolution | undefined;
    this.#commit((state, now) => {
      const asked = beginRequestedAction(state, this.#context, residentId, actionId, source, now);
      ({ resolution } = asked);
      return asked.state;
    });
    return resolution!;
  }

  /** Whoever is called away leaves no seat reserved behind. */
  callAway(residentId: string): void {
    this.#commit((state, now) => cancelActiveSession(state, this.#context, residentId, "interrupted-by-event", now));
  }

  /** Time passes until the answer is called. */
  open = (): (() => void) => {
    this.#isOpen = true;
    this.#commit((state) => state);
    return () => {
      this.#isOpen = false;
      clearTimeout(this.#timer);
    };
  };

  #report(report: (state: TownActivityRuntimeState, now: number) => TownActivityReport): boolean {
    let isAccepted = false;
    this.#commit((state, now) => {
      const told = report(state, now);
      isAccepted = told.accepted;
      return told.state;
    });
    return isAccepted;
  }

  /** The one way to change the state: what comes in at the same time builds on what was there. */
  #commit(change: (state: TownActivityRuntimeState, now: number) => TownActivityRuntimeState): void {
    const now = this.#clock.now();
    const before = this.#state;
    const changed = change(before, now);
    this.#state = this.#isPaused ? changed : advanceActivities(changed, this.#context, now);
    clearTimeout(this.#timer);
    const deadline = this.#isPaused ? Infinity : nextActivityDeadline(this.#state, this.#context);
    if (this.#isOpen && deadline < Infinity) {
      const wait = Math.min(LONGEST_TIMER_MS, Math.max(0, deadline - now) / this.#clock.speed);
      this.#timer = setTimeout(() => this.#commit((state) => state), wait);
    }
    if (this.#state !== before) this.#publish();
  }

  #publish(): void {
    this.#plans = new Map(
      [...this.#context.residentsById.keys()].map((id) => [
        id,
        residentRuntime(this.#state, id).activePlan ??
          this.#knownIdlePlan(id) ??
          idlePlanForResident(this.#state, this.#context, id),
      ]),
    );
    this.#watchers.tell();
  }

  /** The same record while nothing has changed, so that the scene has nothing to do. */
  #knownIdlePlan(residentId: string): TownMovementIntent | undefined {
    const known = this.#plans.get(residentId);
    if (known?.phase !== "idle") return undefined;
    const { destination, provisionalInitialPlacement } = idlePlanForResident(this.#state, this.#context, residentId);
    const { x, z } = known.destination;
    const isSame = x === destination.x && z === destination.z;
    return isSame && known.provisionalInitialPlacement === provisionalInitialPlacement ? known : undefined;
  }
}
