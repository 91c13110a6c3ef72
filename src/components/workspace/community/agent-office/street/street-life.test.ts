import { expect, test } from "vitest";
import { officeRoomLayout } from "../domain/room-layout.ts";
import { INCIDENT_COOLDOWN_MS, phaseTiming } from "./incident.ts";
import { StreetLife, type StreetFrame } from "./street-life.ts";

const apart = (left: { x: number; z: number }, right: { x: number; z: number }) =>
  Math.hypot(left.x - right.x, left.z - right.z);

test("for hours, by day and by night, nobody drives or walks through anybody, and nobody jumps", () => {
  for (const stations of [6, 120])
    for (const isDark of [false, true]) {
      let draw = 0;
      const street = new StreetLife(officeRoomLayout(stations), "one", () => (draw = (draw * 16_807 + 7) % 97) / 97);
      let before: StreetFrame | undefined;
      const incidents = new Set<string>();
      const visits = new Set<string>();
      const faults: string[] = [];
      for (let seconds = 0; seconds < 7200; seconds += 0.1) {
        const now = street.update(seconds, { isDark, isReduced: false });
        const { cars, figures } = now;
        for (const [index, car] of cars.entries()) {
          for (const other of cars.slice(index + 1))
            if (apart(car, other) < 1.9) faults.push(`${seconds.toFixed(1)} ${car.id} meets ${other.id}`);
          const last = before?.cars.find(({ id }) => id === car.id);
          if (last && apart(car, last) > 1.5 && Math.abs(last.x) < 20)
            faults.push(`${seconds.toFixed(1)} ${car.id} jumps`);
        }
        const [one, other] = figures;
        if (one && other && apart(one, other) < 0.5) faults.push(`${seconds.toFixed(1)} ${one.id} meets ${other.id}`);
        for (const { id } of now.emotes) {
          if (id.startsWith("street-incident")) incidents.add(id.split(":")[0]!);
          if (id.startsWith("zombie")) visits.add(id);
        }
        before = now;
      }
      expect({ stations, isDark, faults: faults.slice(0, 6) }).toEqual({ stations, isDark, faults: [] });
      expect(incidents.size).toBeGreaterThan(0);
      expect(incidents.size).toBeLessThanOrEqual(1 + 7_200_000 / INCIDENT_COOLDOWN_MS);
      expect(visits.size > 3).toBe(isDark);
    }
});

test("who wants less motion sees neither accidents nor night visitors, and a long sleep is no burst", () => {
  const street = new StreetLife(officeRoomLayout(6), "one", () => 0);
  const seen: string[] = [];
  for (let seconds = 0; seconds < 3600; seconds += 0.5)
    seen.push(...street.update(seconds, { isDark: true, isReduced: true }).emotes.map(({ id }) => id));
  expect(seen).toEqual([]);
  const awake = new StreetLife(officeRoomLayout(6), "one", () => 1);
  awake.update(10, { isDark: false, isReduced: false });
  expect(awake.update(28_810, { isDark: false, isReduced: false }).cars).toHaveLength(4);
  expect([phaseTiming(-5).phase, phaseTiming(1300).phase, phaseTiming(99_999).phase]).toEqual([
    "crossing",
    "impact",
    "done",
  ]);
});
