import type { FloorPoint } from "../domain/geometry.ts";

export interface DiningSeat {
  id: string;
  destination: FloorPoint;
  /** Towards the table. */
  rotationY: number;
}
export interface TownDiningPlaceSetting {
  seatId: string;
  bowl: FloorPoint;
  chopsticks: FloorPoint & { rotationY: number };
}
export interface DiningSettingPlan {
  tableSurfaceY: number;
  placeSettings: TownDiningPlaceSetting[];
  sharedDishes: { kind: "greens" | "braised" | "dumplings"; position: FloorPoint }[];
}

export const DINING_PLACE_SETTING_BOWL_REACH = 0.5;
export const DINING_PLACE_SETTING_CHOPSTICKS_OFFSET = 0.14;

const { cos, PI, sin } = Math;
const seat = (id: string, x: number, z: number, rotationY: number): DiningSeat => ({
  id,
  destination: { x, z },
  rotationY,
});

export const diningTableSeats: readonly DiningSeat[] = [
  seat("front-left", -0.4, 0.82, PI),
  seat("front-right", 0.4, 0.82, PI),
  seat("back-left", -0.4, -0.82, 0),
  seat("back-right", 0.4, -0.82, 0),
  seat("left", -1.15, 0, PI / 2),
  seat("right", 1.15, 0, -PI / 2),
];
export const referenceDiningBenchSeats: readonly DiningSeat[] = [
  seat("front-left", -0.45, 0.78, PI),
  seat("front-right", 0.45, 0.78, PI),
  seat("back-left", -0.45, -0.78, 0),
  seat("back-right", 0.45, -0.78, 0),
];

/** Before each seat a bowl, and chopsticks at its right hand. */
export const diningTablePlaceSettings = (seats: readonly DiningSeat[]): TownDiningPlaceSetting[] =>
  seats.map(({ id, destination, rotationY }) => {
    const [ahead, aside] = [{ x: sin(rotationY), z: cos(rotationY) }, DINING_PLACE_SETTING_CHOPSTICKS_OFFSET];
    const bowl = {
      x: destination.x + ahead.x * DINING_PLACE_SETTING_BOWL_REACH,
      z: destination.z + ahead.z * DINING_PLACE_SETTING_BOWL_REACH,
    };
    return { seatId: id, bowl, chopsticks: { x: bowl.x - ahead.z * aside, z: bowl.z + ahead.x * aside, rotationY } };
  });

const dishes: DiningSettingPlan["sharedDishes"] = [
  { kind: "greens", position: { x: -0.32, z: 0 } },
  { kind: "braised", position: { x: 0, z: 0 } },
  { kind: "dumplings", position: { x: 0.3, z: 0 } },
];
export const DINING_TABLE_CHAIR_SETTING_PLAN: DiningSettingPlan = {
  tableSurfaceY: 0.76,
  placeSettings: diningTablePlaceSettings(diningTableSeats),
  sharedDishes: dishes,
};
export const REFERENCE_DINING_BENCH_SETTING_PLAN: DiningSettingPlan = {
  tableSurfaceY: 0.76,
  placeSettings: diningTablePlaceSettings(referenceDiningBenchSeats),
  sharedDishes: dishes,
};
