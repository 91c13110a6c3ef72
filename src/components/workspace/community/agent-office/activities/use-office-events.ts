import { useEffect, useMemo, useRef, useState } from "react";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import { advanceOfficeEvents, initialEventSchedule } from "./event-schedule.ts";
import { eventInterruptsPastimes, planTownEventMovements, type OfficeActiveEvent } from "./events.ts";
import { createTownFreeActionTargetResolver } from "./free-targets.ts";
import type { TownMovementIntent } from "./movement.ts";
import type { TownActivityOffice, TownActivityRuntime } from "./runtime/activity-runtime.ts";
import type { OfficeClock } from "./runtime/office-clock.ts";
import { RANDOM_SOURCE, WORK_SOURCE } from "./runtime/sessions.ts";

const STEP_MS = 1000;

interface OfficeEventInput {
  agents: readonly OfficeAgent[];
  room: OfficeRoomLayout;
  hour: number;
  clock: OfficeClock;
  /** The office's time stands still. */
  isPaused: boolean;
  isWanted: boolean;
}
/** The small thing that happens right now, if any. */
export function useOfficeEvent(input: OfficeEventInput): OfficeActiveEvent | undefined {
  const { agents, room, hour, clock, isWanted } = input;
  const schedule = useRef(initialEventSchedule);
  const [event, setEvent] = useState<OfficeActiveEvent>();
  const latest = useRef({ agents, room, hour });
  useEffect(() => {
    latest.current = { agents, room, hour };
  });
  const isOn = isWanted && !input.isPaused;
  useEffect(() => {
    if (!isOn) return undefined;
    const timer = setInterval(() => {
      const { hour: now, ...office } = latest.current;
      const { darkMode } = officeTimeOfDayFromHour(now);
      const next = advanceOfficeEvents(schedule.current, { ...office, darkMode, random: Math.random }, clock.now());
      const was = schedule.current.active;
      schedule.current = next;
      if (was?.instanceId !== next.active?.instanceId || was?.phaseIndex !== next.active?.phaseIndex)
        setEvent(next.active);
    }, STEP_MS);
    return () => clearInterval(timer);
  }, [isOn, clock]);
  return isWanted ? event : undefined;
}

interface EventPlansInput {
  event: OfficeActiveEvent | undefined;
  agents: readonly OfficeAgent[];
  office: TownActivityOffice | undefined;
  runtime: TownActivityRuntime;
  plans: ReadonlyMap<string, TownMovementIntent>;
}
/** What everybody does, with those who go to see an event instead of resting. Whom the user sends elsewhere goes there. */
export function useEventPlans(input: EventPlansInput): ReadonlyMap<string, TownMovementIntent> {
  const { event, agents, office, runtime, plans } = input;
  const called = useRef<string>(undefined);
  useEffect(() => {
    if (!event || event.instanceId === called.current) return;
    called.current = event.instanceId;
    if (!eventInterruptsPastimes(event)) return;
    for (const id of event.participantIds) {
      const source = runtime.state.residents.get(id)?.activeSession?.source;
      // Whom the user has sent somewhere stays there.
      if (source === RANDOM_SOURCE || source === WORK_SOURCE) runtime.callAway(id);
    }
  }, [event, runtime]);
  const resolve = useMemo(() => (office ? createTownFreeActionTargetResolver(office) : undefined), [office]);
  return useMemo(() => {
    if (!event || !resolve) return plans;
    const all = [...plans.values()];
    const resting = all.filter(({ phase }) => phase === "idle");
    const own = planTownEventMovements([event], agents, resting, resolve, all);
    return own.length ? new Map([...plans, ...own.map((plan) => [plan.sourceAgentId, plan] as const)]) : plans;
  }, [event, resolve, agents, plans]);
}
