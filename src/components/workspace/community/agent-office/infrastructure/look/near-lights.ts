import type { Scene } from "@babylonjs/core/scene.js";
import type { Triple } from "../../domain/geometry.ts";

/** A lamp in the street, or what a car throws on the road: it shines on whatever stands within its reach. */
export interface NearLight {
  from: Triple;
  /** The middle of what it lights, and how far that goes. */
  at: Triple;
  reach: number;
  strength: number;
}

/** The first places belong to the cars, the others to the lamps. */
export const CAR_LIGHTS = 2;
export const STREET_LIGHT_REALTIME_BUDGET = 6;
export const MOST_NEAR_LIGHTS = CAR_LIGHTS + STREET_LIGHT_REALTIME_BUDGET;

/**
 * Lights of a whole town that are none for the engine, of which a material takes few: each surface reckons them by itself.
 * Four numbers each, as shaders read them.
 */
export class NearLights {
  /** Where each comes from, and how strong it is. */
  readonly sources = new Float32Array(MOST_NEAR_LIGHTS * 4);
  readonly pools = new Float32Array(MOST_NEAR_LIGHTS * 4);
  /** Half of the office's width and depth, and how bright all its lamps together make whoever is in it. */
  room: readonly [halfWidth: number, halfDepth: number, strength: number] = [0, 0, 0];

  /** From this place on stand these lights; what stood on the places behind them is out. */
  set(first: number, places: number, lights: readonly NearLight[]): void {
    for (let index = 0; index < places; index++) {
      const light = lights[index];
      const at = (first + index) * 4;
      this.sources.set(light ? [...light.from, light.strength] : [0, 0, 0, 0], at);
      if (light) this.pools.set([...light.at, light.reach], at);
    }
  }
}

const known = new WeakMap<Scene, NearLights>();
/** Those of a scene; there are none until somebody puts them up. */
export function nearLightsOf(scene: Scene): NearLights {
  const lights = known.get(scene) ?? new NearLights();
  known.set(scene, lights);
  return lights;
}
