import { useEffect, useMemo, useRef, useState } from "react";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import { advanceOfficeEvents, initialEventSchedule } from "./event-schedule.ts";
import { planTownEventMovements, type OfficeActiveEvent } from "./events.ts";
import { createTownFreeActionTargetResolver } from "./free-targets.ts";
import type { TownMovementIntent } from "./movement.ts";
import type { TownActivityOffice } from "./runtime/activity-runtime.ts";
import type { OfficeClock } from "./runtime/office-clock.ts";

const STEP_MS = 1000;

interface OfficeEventsInput {
  agents: readonly OfficeAgent[];
  room: OfficeRoomLayout;
  hour: number;
  office: TownActivityOffice | undefined;
  plans: ReadonlyMap<string, TownMovementIntent>;
  clock: OfficeClock;
  isOn: boolean;
}
/** Small things that happen now and then, and who goes to see them instead of resting. */
export function useOfficeEvents({ agents, room, hour, office, plans, clock, isOn }: OfficeEventsInput): {
  event: OfficeActiveEvent | undefined;
  plans: ReadonlyMap<string, TownMovementIntent>;
} {
  const schedule = useRef(initialEventSchedule);
  const [event, setEvent] = useState<OfficeActiveEvent>();
  const latest = useRef({ agents, room, hour });
  useEffect(() => {
    latest.current = { agents, room, hour };
  });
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

  const resolve = useMemo(() => (office ? createTownFreeActionTargetResolver(office) : undefined), [office]);
  const all = useMemo(() => {
    if (!event || !resolve) return plans;
    const own = planTownEventMovements([event], agents, [...plans.values()], resolve);
    return own.length ? new Map([...plans, ...own.map((plan) => [plan.sourceAgentId, plan] as const)]) : plans;
  }, [event, resolve, agents, plans]);
  return { event, plans: all };
}
