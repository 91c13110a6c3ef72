import { expect, test } from "vitest";
import { normalizeTownRotation, turnedOffset } from "../domain/geometry.ts";
import { officeExteriorLayout, officeRoomLayout } from "../domain/room-layout.ts";
import { officeRoadOpenPathLayout } from "../domain/street.ts";
import { INCIDENT_COOLDOWN_MS, phaseTiming } from "./incident.ts";
import { StreetLife, type StreetFrame } from "./street-life.ts";

const apart = (left: { x: number; z: number }, right: { x: number; z: number }) =>
  Math.hypot(left.x - right.x, left.z - right.z);

const HALF_ROAD = 3.1;
test("for hours, by day and by night, nobody drives or walks through anybody, and nobody jumps or vanishes", () => {
  for (const stations of [6, 120])
    for (const isDark of [false, true]) {
      let draw = 0;
      const room = officeRoomLayout(stations);
      const street = new StreetLife(room, "one", () => (draw = (draw * 16_807 + 7) % 97) / 97);
      const { leftEndX, tangentX, rightX, frontZ, rearZ } = officeRoadOpenPathLayout(officeExteriorLayout(room));
      const isAtEnd = (x: number) => x < leftEndX + 4 || x > tangentX + 0.3;
      let before: StreetFrame | undefined;
      const incidents = new Set<string>();
      const visits = new Set<string>();
      const frights = new Set<string>();
      const faults: string[] = [];
      for (let seconds = 0; seconds < 7200; seconds += 0.1) {
        const now = street.update(seconds, { isDark, isReduced: false });
        const { cars, figures } = now;
        const tell = (id: string, what: string) => faults.push(`${seconds.toFixed(1)} ${id} ${what}`);
        for (const [index, car] of cars.entries()) {
          for (const other of cars.slice(index + 1)) if (apart(car, other) < 1.9) tell(car.id, `meets ${other.id}`);
          const last = before?.cars.find(({ id }) => id === car.id);
          if (last && apart(car, last) > 1.5 && !isAtEnd(last.x)) tell(car.id, "jumps");
          if (before && !last && !isAtEnd(car.x)) tell(car.id, "appears");
          if (car.x > rightX + HALF_ROAD || car.z > frontZ + HALF_ROAD || car.z < rearZ - HALF_ROAD)
            tell(car.id, "leaves the road");
        }
        for (const { id, x, y, z } of figures)
          for (const car of cars) {
            const beside = turnedOffset(x - car.x, z - car.z, -car.turn);
            if (!isAtEnd(x) && y < 0.1 && Math.abs(beside.x) < 0.8 && Math.abs(beside.z) < 1.7)
              tell(id, `stands in ${car.id}`);
          }
        const [one, other] = figures;
        if (one && other && apart(one, other) < 0.5) tell(one.id, `meets ${other.id}`);
        const isInIncident = (emotes = now.emotes) => emotes.some(({ id }) => id.startsWith("street-incident"));
        for (const { id, x, z, turn, clip } of figures) {
          const last = before?.figures.find((figure) => figure.id === id);
          // Only whoever is about to be knocked over steps out of nowhere.
          if (before && !last && !isAtEnd(x) && !(clip === "Walking" && Math.abs(turn) < 0.1)) tell(id, "appears");
          if (last && apart({ x, z }, last) > 0.5) tell(id, "jumps");
          if (last && Math.abs(normalizeTownRotation(turn - last.turn)) > 1.5) tell(id, "turns at once");
        }
        for (const { id, x } of before?.figures ?? [])
          if (!figures.some((figure) => figure.id === id) && !isAtEnd(x) && !isInIncident(before!.emotes))
            tell(id, "vanishes");
        for (const { id } of now.emotes) {
          if (id.startsWith("street-incident")) incidents.add(id.split(":")[0]!);
          if (id.startsWith("zombie")) visits.add(id);
          if (id.endsWith(":zombie")) frights.add(id.split(":")[0]!);
        }
        before = now;
      }
      expect({ stations, isDark, faults: faults.slice(0, 6) }).toEqual({ stations, isDark, faults: [] });
      expect(incidents.size).toBeGreaterThan(0);
      expect(incidents.size).toBeLessThanOrEqual(1 + 7_200_000 / INCIDENT_COOLDOWN_MS);
      expect(visits.size > 3).toBe(isDark);
      expect(frights.size).toBe(isDark ? 6 : 0);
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
