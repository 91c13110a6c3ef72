import { SpotLight } from "@babylonjs/core/Lights/spotLight.js";
import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import type { OfficeZoneLight } from "../../domain/room-layout.ts";
import { linear, look } from "../look/light.ts";
import { Mesh, Vector3, VertexData, type Scene } from "./engine.ts";
import type { WorldPlan } from "./plan/world.ts";

/** How many lamps light the room itself. A material takes its first lights up to its limit; the rest would never shine. */
const MOST_LIGHTS = 4;
const GLOW_SIDES = 28;

/** Where people are first. */
const order = ({ id }: OfficeZoneLight) =>
  id.startsWith("work") ? 0 : id === "meeting" ? 1 : id === "lounge" ? 2 : id === "gym" ? 3 : 4;
const strength = ({ id }: OfficeZoneLight) => (id.startsWith("work") ? 0.76 : id.startsWith("meeting") ? 0.9 : 1);

export interface NightLights {
  /** From 0 by day to 1 at night. */
  set(blend: number): void;
  dispose(): void;
}

/** Lamps over the zones, and the glow below those in the street. */
export function createNightLights(scene: Scene, { lights, lamps }: WorldPlan): NightLights {
  const chosen = [...lights].sort((left, right) => order(left) - order(right));
  const zones = chosen.slice(0, MOST_LIGHTS).map((placement) => {
    const [x, , z] = placement.position;
    // Down on the floor: a wall beside it would glare.
    const light = new SpotLight(`zone-${placement.id}`, new Vector3(x, 3, z), Vector3.Down(), 2.1, 1.4, scene);
    Object.assign(light, { diffuse: linear(placement.color), range: placement.distance, intensity: 0 });
    light.specular.scaleInPlace(0.2);
    return { light, full: placement.intensity * strength(placement) * look.zoneScale };
  });
  const others = chosen
    .slice(MOST_LIGHTS)
    .map(({ position, glowRadius }) => [position[0], position[2], glowRadius] as const);
  const glow = glowMesh(scene, [...lamps, ...others]);
  return {
    set(blend) {
      for (const { light, full } of zones) {
        light.intensity = full * blend;
        light.setEnabled(blend > 0);
      }
      glow.setEnabled(blend > 0);
      glow.visibility = blend;
    },
    dispose() {
      for (const { light } of zones) light.dispose();
      glow.dispose(false, true);
    },
  };
}

/** Round pools of light on the floor, without a light. */
function glowMesh(scene: Scene, pools: readonly (readonly [x: number, z: number, radius: number])[]): Mesh {
  const data = new VertexData();
  const [positions, normals, colors, indices]: [number[], number[], number[], number[]] = [[], [], [], []];
  const [red, green, blue] = linear("#FFD9A0").asArray();
  for (const [x, z, radius] of pools) {
    const middle = positions.length / 3;
    positions.push(x, 0.024, z);
    normals.push(0, 1, 0);
    colors.push(red, green, blue, 0.5);
    for (let side = 0; side < GLOW_SIDES; side++) {
      const angle = (side / GLOW_SIDES) * 2 * Math.PI;
      positions.push(x + Math.cos(angle) * radius, 0.024, z + Math.sin(angle) * radius);
      normals.push(0, 1, 0);
      colors.push(red, green, blue, 0);
      indices.push(middle, middle + 1 + side, middle + 1 + ((side + 1) % GLOW_SIDES));
    }
  }
  Object.assign(data, { positions, normals, colors, indices });
  const mesh = new Mesh("town-glow", scene);
  data.applyToMesh(mesh);
  const material = new StandardMaterial("town-glow", scene);
  Object.assign(material, { disableLighting: true, backFaceCulling: false, alphaMode: 1 });
  material.emissiveColor.set(1, 1, 1);
  Object.assign(mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
  return mesh;
}
