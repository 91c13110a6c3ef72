import { SpotLight } from "@babylonjs/core/Lights/spotLight.js";
import { OFFICE_WALL_HEIGHT } from "../../domain/dimensions.ts";
import { turnedOffset, type Triple } from "../../domain/geometry.ts";
import type { OfficeZoneLight } from "../../domain/room-layout.ts";
import { linear, look } from "../look/light.ts";
import { type Mesh, Vector3, type Scene } from "./engine.ts";
import type { SunPatch } from "./plan/sun-patches.ts";
import type { WorldPlan } from "./plan/world.ts";
import { officeRealtimeLightIntensityScale, townZoneLightPlan } from "./plan/zone-lights.ts";
import type { ScreenPlace } from "./screens/places.ts";
import { SoftLight } from "./soft-light.ts";

const GLOW_SIDES = 28;
/** So far below its fixture a lamp begins to shine. */
const DROP = 0.28;
/** Beside sky, sun and their return, as many lights as a material takes. */
export const MOST_LAMPS = 4;
/** What a lamp still adds to a room that is full of sun. */
const BY_DAY = 0.07;

/** How far from 0 by day to 1 at night it is, which of the two counts, and how many lamps may be lights. */
export interface LampHour {
  night: number;
  isDark: boolean;
  budget: number;
}
export interface RoomLights {
  set(hour: LampHour): void;
  /** Somebody carries a lamp, or the table below one: its light goes along. */
  move(lights: readonly OfficeZoneLight[]): void;
  dispose(): void;
}

/** Lamps over the zones and those that somebody has put up, and the glow below all that have no light of their own. */
export function createRoomLights(
  scene: Scene,
  { lights: first, streetLamps, floor, sun, screens }: WorldPlan,
): RoomLights {
  const sunlight = sun.length ? sunMesh(scene, sun) : undefined;
  let lights = first;
  let now: LampHour | undefined;
  let shown:
    | { key: string; spots: { light: SpotLight; placement: OfficeZoneLight }[]; unlit: SpotLight[]; glow: Mesh }
    | undefined;
  const clear = () => {
    for (const light of [...(shown?.spots ?? []).map((spot) => spot.light), ...(shown?.unlit ?? [])]) light.dispose();
    shown?.glow.dispose(false, true);
  };
  /** Below all that have no light of their own. */
  const glowOf = (real: ReadonlySet<string>) =>
    glowMesh(scene, [...streetLamps, ...lights.filter(({ id }) => !real.has(id))], floor, screens);
  const build = (key: string, isDark: boolean, budget: number) => {
    clear();
    const real = new Set(townZoneLightPlan(lights, budget, isDark).realtimeIds);
    const spots = lights
      .filter(({ id }) => real.has(id))
      .map((placement) => ({ placement, light: spot(scene, placement) }));
    // Each number of lights has shaders of its own. So it is always the same: at dusk nobody waits for new ones.
    const idle = lights.slice(0, 1).flatMap((one) => Array.from({ length: MOST_LAMPS - spots.length }, () => one));
    const unlit = idle.map((one) => Object.assign(spot(scene, one), { name: "town-unlit", intensity: 0 }));
    return { key, spots, unlit, glow: glowOf(real) };
  };
  const set = (hour: LampHour) => {
    now = hour;
    const { night, isDark, budget } = hour;
    const key = `${isDark}:${budget}:${lights.map(({ id }) => id).join()}`;
    if (shown?.key !== key) shown = build(key, isDark, budget);
    for (const { light, placement } of shown.spots) {
      const { id, intensity } = placement;
      const full =
        intensity * officeRealtimeLightIntensityScale(id, isDark) * look.zoneScale * heightOf(placement) ** 2;
      light.intensity = full * (BY_DAY + (1 - BY_DAY) * night);
    }
    shown.glow.setEnabled(night > 0);
    shown.glow.visibility = night;
    sunlight?.setEnabled(night < 1);
    if (sunlight) sunlight.visibility = 1 - night;
  };
  return {
    set,
    move(next) {
      lights = next;
      if (!now) return;
      const before = shown;
      set(now);
      // New lamps are where they belong; all others go there.
      if (!shown || shown !== before) return;
      const places = new Map(next.map((placement) => [placement.id, placement]));
      for (const spot of shown.spots) {
        spot.placement = places.get(spot.placement.id)!;
        spot.light.position.copyFrom(placeOf(spot.placement));
      }
      shown.glow.dispose(false, true);
      shown.glow = glowOf(new Set(shown.spots.map(({ placement }) => placement.id)));
      set(now);
    },
    dispose() {
      clear();
      sunlight?.dispose(false, true);
    },
  };
}

/** A light over a wide floor hangs higher, as if it were many. In metres, measured by that of a small room. */
const heightOf = ({ position, glowRadius }: OfficeZoneLight) => Math.max(1, (glowRadius * 0.62) / position[1]);

const placeOf = (placement: OfficeZoneLight): Vector3 => {
  const [x, y, z] = placement.position;
  return new Vector3(x, (y - DROP) * heightOf(placement), z);
};

function spot(scene: Scene, placement: OfficeZoneLight): SpotLight {
  const { id, color, distance } = placement;
  const high = heightOf(placement);
  // Down on the floor: a wall beside it would glare.
  const light = new SpotLight(`town-zone-light-${id}`, placeOf(placement), Vector3.Down(), 2.1, 1.4, scene);
  Object.assign(light, { diffuse: linear(color), range: distance * high });
  light.specular = light.diffuse.scale(0.2);
  return light;
}

/** What all lamps together give the office after dark: warm boards, and a warm wall behind them. */
const WARMTH = { colour: "#FFC98A", floor: 0.31, wall: [0.4, 0.26], panes: 0.14 } as const;
/** Each desk has its lamp and its screens: they light its top, and the floor around it. */
const DESK = { colour: "#A9D2FF", top: 0.3, floor: 0.17, high: 0.79, size: [1.2, 0.5], around: 2.3 } as const;

/** Round pools of light on the floor, with the warmth of the room. */
function glowMesh(
  scene: Scene,
  pools: readonly Pick<OfficeZoneLight, "position" | "color" | "glowRadius">[],
  [width, depth]: readonly [number, number],
  desks: readonly ScreenPlace[],
): Mesh {
  const soft = new SoftLight();
  const { colour: warm, floor, wall, panes } = WARMTH;
  const [right, back, front] = [width / 2, -depth / 2 + 0.1, depth / 2];
  const across = (y: number, z: number, strength: number) =>
    [-right, right].map((x) => soft.vertex([x, y, z], warm, strength)) as [number, number];
  const [frontLeft, frontRight] = across(0.023, front, floor);
  const [backLeft, backRight] = across(0.023, back, floor);
  soft.face(frontLeft, frontRight, backRight, backLeft);
  const [lowLeft, lowRight] = across(0.023, back, wall[0]);
  const [highLeft, highRight] = across(OFFICE_WALL_HEIGHT, back, wall[1]);
  soft.face(lowLeft, lowRight, highRight, highLeft);
  const beside = -right + 0.1;
  const upright = (z: number) =>
    [0.023, OFFICE_WALL_HEIGHT].map((y) => soft.vertex([beside, y, z], warm, panes)) as [number, number];
  const [[nearLow, nearHigh], [farLow, farHigh]] = [upright(front), upright(back)];
  soft.face(nearLow, farLow, farHigh, nearHigh);
  const pool = (
    [x, y, z]: Triple,
    colour: string,
    strength: number,
    [wide, deep]: readonly [number, number],
    turn = 0,
  ) => {
    const middle = soft.vertex([x, y, z], colour, strength);
    const ring = Array.from({ length: GLOW_SIDES }, (_, side) => {
      const angle = (side / GLOW_SIDES) * 2 * Math.PI;
      const edge = turnedOffset(Math.cos(angle) * wide, Math.sin(angle) * deep, turn);
      return soft.vertex([x + edge.x, y, z + edge.z], colour, 0);
    });
    soft.face(middle, ...ring, ring[0]!);
  };
  for (const { position, color, glowRadius } of pools)
    pool([position[0], 0.024, position[2]], color, 0.5, [glowRadius, glowRadius]);
  for (const { x, y, z, rotationY } of desks) {
    pool([x, y + DESK.high, z], DESK.colour, DESK.top, DESK.size, rotationY);
    pool([x, 0.025, z], DESK.colour, DESK.floor, [DESK.around, DESK.around]);
  }
  return soft.mesh(scene, "town-glow");
}

const SUN = { colour: "#FFE8C0", strength: 0.08, edge: 0.12 } as const;
/** Sunlight on the floor, which fades at its edges. */
function sunMesh(scene: Scene, patches: readonly SunPatch[]): Mesh {
  const soft = new SoftLight();
  const { colour, strength, edge } = SUN;
  for (const corners of patches) {
    const [middleX, middleZ] = [
      corners.reduce((sum, { x }) => sum + x / 4, 0),
      corners.reduce((sum, { z }) => sum + z / 4, 0),
    ];
    const ring = (by: number, bright: number) =>
      corners.map(({ x, z }) => {
        const [outX, outZ] = [Math.sign(x - middleX) * by, Math.sign(z - middleZ) * by];
        return soft.vertex([x + outX, 0.03, z + outZ], colour, bright);
      }) as [number, number, number, number];
    const [inner, outer] = [ring(-edge, strength), ring(edge, 0)];
    soft.face(...inner);
    for (const [index, corner] of inner.entries()) {
      const next = (index + 1) % 4;
      soft.face(corner, inner[next]!, outer[next]!, outer[index]!);
    }
  }
  return soft.mesh(scene, "town-sun-patches");
}
