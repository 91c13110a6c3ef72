import { expect, test } from "vitest";
import {
  mixHexColor,
  OFFICE_TIME_OF_DAY_SCHEDULE,
  officeSceneLightingAtTime,
  officeTimeOfDayFromHour,
} from "./time-of-day.ts";

const { dawnStart, dayStart, duskStart, nightStart } = OFFICE_TIME_OF_DAY_SCHEDULE;

test("each boundary of the day is met", () => {
  const at = (hour: number) => {
    const { nightBlend, twilightWarmth, sunAzimuthOffsetDeg, solarHarshness, darkMode } = officeTimeOfDayFromHour(hour);
    return [nightBlend, twilightWarmth, sunAzimuthOffsetDeg, solarHarshness]
      .map((value) => Number(value.toFixed(4)))
      .concat(Number(darkMode));
  };
  expect(
    Object.fromEntries(
      [dawnStart, 6.5, dayStart, 11, 12.25, 13, 15, duskStart, 18.75, nightStart, 22].map((hour) => [hour, at(hour)]),
    ),
  ).toEqual({
    5.5: [1, 0, -42, 0, 1],
    6.5: [0.5, 1, -42, 0, 1],
    7.5: [0, 0, -42, 0, 0],
    11: [0, 0, -12.6, 0, 0],
    12.25: [0, 0, -2.1, 0.8315, 0],
    13: [0, 0, 4.2, 1, 0],
    15: [0, 0, 21, 0, 0],
    17.5: [0, 0, 42, 0, 0],
    18.75: [0.5, 1, 42, 0, 1],
    20: [1, 0, 0, 0, 1],
    22: [1, 0, 0, 0, 1],
  });
  expect([officeTimeOfDayFromHour(-1), officeTimeOfDayFromHour(24)]).toEqual([
    officeTimeOfDayFromHour(23),
    officeTimeOfDayFromHour(0),
  ]);
  expect([0, 1].map((blend) => mixHexColor("#000000", "#FFFFFF", blend))).toEqual(["#000000", "#ffffff"]);
});

test("the light never jumps from one minute to the next", () => {
  const numbers = (minute: number) => {
    const { keyPosition, fillPosition, ...light } = officeSceneLightingAtTime(officeTimeOfDayFromHour(minute / 60));
    const colours = Object.values(light).flatMap((value) =>
      typeof value === "string" ? [1, 3, 5].map((at) => Number.parseInt(value.slice(at, at + 2), 16) / 255) : [value],
    );
    return [...colours, ...keyPosition.map((value) => value / 20), ...fillPosition.map((value) => value / 20)];
  };
  const jumps = Array.from({ length: 1440 }, (_, minute) => {
    const [before, after] = [numbers(minute), numbers(minute + 1)];
    return { minute, by: Math.max(...before.map((value, index) => Math.abs(value - after[index]!))) };
  });
  expect(jumps.filter(({ by }) => by > 0.025)).toEqual([]);
});
