import { SpotLight } from "@babylonjs/core/Lights/spotLight.js";
import { OFFICE_WALL_HEIGHT } from "../../domain/dimensions.ts";
import { turnedOffset, type Triple } from "../../domain/geometry.ts";
import type { OfficeZoneLight } from "../../domain/room-layout.ts";
import { linear, look } from "../look/light.ts";
import { CAR_LIGHTS, nearLightsOf, STREET_LIGHT_REALTIME_BUDGET } from "../look/near-lights.ts";
import { type Mesh, Vector3, type Scene } from "./engine.ts";
import type { SunPatch } from "./plan/sun-patches.ts";
import type { WorldPlan } from "./plan/world.ts";
import {
  officeRealtimeLightIntensityScale,
  realtimeStreetLightPlacements,
  townZoneLightPlan,
} from "./plan/zone-lights.ts";
import type { ScreenPlace } from "./screens/places.ts";
import { SoftLight } from "./soft-light.ts";

const GLOW_SIDES = 28;
/** So far below its fixture a lamp begins to shine. */
const DROP = 0.28;
/** Beside sky, sun and their return, as many lights as a material takes. */
export const MOST_LAMPS = 4;
/** What a lamp still adds to a room that is full of sun. */
const BY_DAY = 0.07;

/** A lamp in the street: where it hangs, where its light is strongest, and how far it goes for each metre of its glow. */
const LAMP = { high: 4.7, middle: 0.5, reach: 1.25, strength: 1.7 } as const;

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
  /** While somebody furnishes, no sunlight lies where a desk or a window was a moment ago. */
  setEditing(isEditing: boolean): void;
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
  let isEdited = false;
  let shown:
    | { key: string; spots: { light: SpotLight; placement: OfficeZoneLight }[]; unlit: SpotLight[]; glow: Mesh }
    | undefined;
  const clear = () => {
    for (const light of [...(shown?.spots ?? []).map((spot) => spot.light), ...(shown?.unlit ?? [])]) light.dispose();
    shown?.glow.dispose(false, true);
  };
  const street = realtimeStreetLightPlacements(streetLamps, STREET_LIGHT_REALTIME_BUDGET);
  const glowing = streetLamps.filter((lamp) => !street.includes(lamp));
  const shineAround = (night: number) => {
    const near = nearLightsOf(scene);
    near.room = [floor[0] / 2, floor[1] / 2, WARMTH.around * night];
    near.set(
      CAR_LIGHTS,
      STREET_LIGHT_REALTIME_BUDGET,
      street.map(({ position: [x, y, z], glowRadius: reach }) => {
        const [from, at] = [[x, y + LAMP.high, z] as const, [x, y + LAMP.middle, z] as const];
        return { from, at, reach: reach * LAMP.reach, strength: LAMP.strength * night };
      }),
    );
  };
  /** Below all that have no light of their own. */
  const glowOf = (real: ReadonlySet<string>) =>
    glowMesh(
      scene,
      [
        ...glowing.map((lamp) => ({ ...lamp, strength: POOL.street })),
        ...lights.filter(({ id }) => !real.has(id)).map((lamp) => ({ ...lamp, strength: POOL.room })),
      ],
      floor,
      screens,
    );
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
    shineAround(night);
    shown.glow.setEnabled(night > 0);
    shown.glow.visibility = night;
    sunlight?.setEnabled(night < 1 && !isEdited);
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
    setEditing(isEditing) {
      isEdited = isEditing;
      if (now) set(now);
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

/** What all lamps together give the office after dark: whoever is in it, and beyond that warm boards and walls. */
const WARMTH = { colour: "#FFC98A", around: 0.55, floor: 0.05, wall: [0.2, 0.1], panes: 0.1 } as const;
/** Each desk has its lamp and its screens: they light its top, and the floor around it. */
const DESK = { colour: "#A9D2FF", top: 0.26, floor: 0.1, high: 0.79, size: [1.2, 0.5], around: 2.3 } as const;

/** The floor below a lamp without a light of its own. Indoors all others shine there, too. */
const POOL = { street: 0.5, room: 0.16 } as const;

/** Round pools of light on the floor, with the warmth of the room. */
function glowMesh(
  scene: Scene,
  pools: readonly (Pick<OfficeZoneLight, "position" | "color" | "glowRadius"> & { strength: number })[],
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
  for (const { position, color, glowRadius, strength } of pools)
    pool([position[0], 0.024, position[2]], color, strength, [glowRadius, glowRadius]);
  for (const { x, y, z, rotationY } of desks) {
    pool([x, y + DESK.high, z], DESK.colour, DESK.top, DESK.size, rotationY);
    pool([x, 0.025, z], DESK.colour, DESK.floor, [DESK.around, DESK.around]);
  }
  return soft.mesh(scene, "town-glow");
}

const SUN = "#FFE8C0";
/** Sunlight on floor, desks and walls, which fades towards its edges. */
function sunMesh(scene: Scene, patches: readonly SunPatch[]): Mesh {
  const soft = new SoftLight();
  for (const { corners, strength, soft: wide } of patches) {
    const [first, second, , last] = corners;
    const way = (to: Triple): Triple => {
      const along = [0, 1, 2].map((axis) => to[axis]! - first[axis]!);
      const long = Math.hypot(...along);
      return along.map((part) => (part / long) * Math.min(wide, long / 2)) as unknown as Triple;
    };
    const [right, front] = [way(second), way(last)];
    const outer = corners.map((corner) => soft.vertex(corner, SUN, 0));
    const inner = corners.map((corner, index) => {
      const [across, ahead] = [index === 0 || index === 3 ? 1 : -1, index < 2 ? 1 : -1];
      const place = corner.map((value, axis) => value + across * right[axis]! + ahead * front[axis]!);
      return soft.vertex(place as unknown as Triple, SUN, strength);
    });
    soft.face(inner[0]!, ...inner.slice(1));
    for (const [index, corner] of inner.entries()) {
      const next = (index + 1) % 4;
      soft.face(corner, inner[next]!, outer[next]!, outer[index]!);
    }
  }
  return soft.mesh(scene, "town-sun-patches");
}
