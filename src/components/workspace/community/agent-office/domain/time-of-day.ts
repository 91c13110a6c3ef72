import type { Triple } from "./geometry.ts";

/** The office's light through the day: a look for the day, one for the night, and dawn and dusk between them. */
export interface OfficeTimeOfDay {
  hour: number;
  /** 0 by day, 1 at night. */
  nightBlend: number;
  twilightWarmth: number;
  sunAzimuthOffsetDeg: number;
  sunElevationFactor: number;
  solarHarshness: number;
  darkMode: boolean;
}
export interface OfficeSceneLighting {
  exposure: number;
  ambientColor: string;
  ambientIntensity: number;
  hemisphereSkyColor: string;
  hemisphereGroundColor: string;
  hemisphereIntensity: number;
  keyColor: string;
  keyIntensity: number;
  keyPosition: Triple;
  fillColor: string;
  fillIntensity: number;
  fillPosition: Triple;
}

export const OFFICE_TIME_OF_DAY_SCHEDULE = { dawnStart: 5.5, dayStart: 7.5, duskStart: 17.5, nightStart: 20 } as const;
export const OFFICE_TWILIGHT_KEY_COLOR = "#FFA48A";
export const OFFICE_TWILIGHT_TINT_STRENGTH = 0.6;
export const OFFICE_HARSH_SUN_KEY_COLOR = "#FFFBF2";

const dayLighting: OfficeSceneLighting = {
  exposure: 1.12,
  ambientColor: "#E8EEF2",
  ambientIntensity: 0.29,
  hemisphereSkyColor: "#D8E6EE",
  hemisphereGroundColor: "#9BA9A7",
  hemisphereIntensity: 0.34,
  keyColor: "#FFF6E8",
  keyIntensity: 2.05,
  keyPosition: [-13, 13, 1.6],
  fillColor: "#C8D0D8",
  fillIntensity: 0.2,
  fillPosition: [8, 5, -6],
};
const nightLighting: OfficeSceneLighting = {
  exposure: 1.36,
  ambientColor: "#7D909F",
  ambientIntensity: 0.3,
  hemisphereSkyColor: "#8196A8",
  hemisphereGroundColor: "#263139",
  hemisphereIntensity: 0.38,
  keyColor: "#D7E1EA",
  keyIntensity: 1.62,
  keyPosition: [-7, 9, 5],
  fillColor: "#6B879A",
  fillIntensity: 0.19,
  fillPosition: [6, 5, -4],
};

const { cos, max, min, PI, round, sin } = Math;
const mix = (from: number, to: number, share: number) => from + (to - from) * share;
const smooth = (share: number) => share * share * (3 - 2 * share);

export function mixHexColor(from: string, to: string, blend: number): string {
  const channel = (hex: string, at: number) => Number.parseInt(hex.slice(1 + 2 * at, 3 + 2 * at), 16);
  const mixed = [0, 1, 2].map((at) => round(mix(channel(from, at), channel(to, at), blend)));
  return `#${mixed.map((value) => min(255, max(0, value)).toString(16).padStart(2, "0")).join("")}`;
}

export function officeTimeOfDayFromHour(hour: number): OfficeTimeOfDay {
  const { dawnStart, dayStart, duskStart, nightStart } = OFFICE_TIME_OF_DAY_SCHEDULE;
  const at = ((hour % 24) + 24) % 24;
  const isDay = at >= dayStart && at < duskStart;
  const isTwilight = !isDay && at >= dawnStart && at < nightStart;
  const through =
    at < dayStart ? (at - dawnStart) / (dayStart - dawnStart) : (at - duskStart) / (nightStart - duskStart);
  const nightBlend = isDay ? 0 : !isTwilight ? 1 : at < dayStart ? 1 - smooth(through) : smooth(through);
  // Through the twilight the sun stays where the day begins or ends, or all shadows would jump by 42 degrees.
  const passed = min(1, max(0, (at - dayStart) / (duskStart - dayStart)));
  const isUp = isDay || isTwilight;
  return {
    hour: at,
    nightBlend,
    twilightWarmth: isTwilight ? sin(through * PI) : 0,
    sunAzimuthOffsetDeg: isUp ? -42 + 84 * passed : 0,
    sunElevationFactor: isUp ? 0.45 + 0.55 * sin(passed * PI) : 0.8,
    solarHarshness: at > 11 && at < 15 ? sin(((at - 11) / 4) * PI) : 0,
    darkMode: nightBlend >= 0.5,
  };
}

export function officeSceneLightingAtTime({
  nightBlend,
  twilightWarmth,
  sunAzimuthOffsetDeg,
  sunElevationFactor,
  solarHarshness,
}: OfficeTimeOfDay): OfficeSceneLighting {
  type Named<Value> = {
    [Key in keyof OfficeSceneLighting]: OfficeSceneLighting[Key] extends Value ? Key : never;
  }[keyof OfficeSceneLighting];
  const amount = (name: Named<number>) => mix(dayLighting[name], nightLighting[name], nightBlend);
  const colour = (name: Named<string>) => mixHexColor(dayLighting[name], nightLighting[name], nightBlend);
  const between = (from: Triple, to: Triple): Triple => [
    mix(from[0], to[0], nightBlend),
    mix(from[1], to[1], nightBlend),
    mix(from[2], to[2], nightBlend),
  ];
  const warm = mixHexColor(
    colour("keyColor"),
    OFFICE_TWILIGHT_KEY_COLOR,
    twilightWarmth * OFFICE_TWILIGHT_TINT_STRENGTH,
  );
  const [x, y, z] = dayLighting.keyPosition;
  const turn = (sunAzimuthOffsetDeg * PI) / 180;
  const risen: Triple = [x * cos(turn) + z * sin(turn), y * sunElevationFactor, z * cos(turn) - x * sin(turn)];
  return {
    exposure: amount("exposure") * (1 + 0.035 * solarHarshness),
    ambientColor: colour("ambientColor"),
    ambientIntensity: amount("ambientIntensity"),
    hemisphereSkyColor: colour("hemisphereSkyColor"),
    hemisphereGroundColor: colour("hemisphereGroundColor"),
    hemisphereIntensity: amount("hemisphereIntensity") * (1 - 0.08 * solarHarshness),
    keyColor: mixHexColor(warm, OFFICE_HARSH_SUN_KEY_COLOR, 0.52 * solarHarshness),
    keyIntensity: amount("keyIntensity") * (1 + 0.34 * solarHarshness),
    keyPosition: between(risen, nightLighting.keyPosition),
    fillColor: colour("fillColor"),
    fillIntensity: amount("fillIntensity") * (1 - 0.36 * solarHarshness),
    fillPosition: between(dayLighting.fillPosition, nightLighting.fillPosition),
  };
}
