import * as size from "./dimensions.ts";
import type { Point, TownSurface, Triple } from "./geometry.ts";
import * as room from "./room-layout.ts";
import type { OfficeRoomLayout } from "./room-layout.ts";

/** A place in the generated room at which one resident can do something. */
export interface OfficeInteractionSlot {
  id: string;
  activity: string;
  slot: number;
  destination: Point;
  approach: Point;
  rotationY: number;
  surface: TownSurface;
  transitionMode?: string;
  reservationGroup: string;
}

const { PI } = Math;
const toPoint = ([x, y, z]: Triple): Point => ({ x, y, z });
const transitions: Record<string, string> = { desk: "dock", lounge: "settle", restroom: "settle" };

export const slot = (
  id: string,
  activity: string,
  index: number,
  destination: Triple,
  approach: Triple,
  rotationY: number,
  surface: TownSurface,
  reservationGroup: string,
): OfficeInteractionSlot => ({
  id,
  activity,
  slot: index,
  destination: toPoint(destination),
  approach: toPoint(approach),
  rotationY,
  surface,
  ...(transitions[activity] ? { transitionMode: transitions[activity] } : {}),
  reservationGroup,
});

/** All places of the generated room. They are looked up by activity and number. */
export function officeInteractionSlots(layout: OfficeRoomLayout, stationCount: number): OfficeInteractionSlot[] {
  const many = (count: number, make: (index: number) => OfficeInteractionSlot) =>
    Array.from({ length: count }, (_, index) => make(index));
  const ahead = ([x, y, z]: Triple, by: number): Triple => [x, y, z + by];
  const [matX, matY, matZ] = room.officeExerciseMatPosition(layout);
  const { barbell } = size.OFFICE_GYM_ACTIVITY_LAYOUT;
  const lift: Triple = [
    layout.gymCenterX + barbell.x,
    size.OFFICE_FLOOR_Y,
    -layout.roomDepth / 2 + barbell.fromBack + barbell.liftZ,
  ];
  return [
    ...many(stationCount, (index) => {
      const seat = room.officeDeskAgentPosition(layout, index, stationCount);
      return slot(
        `desk-${index}`,
        "desk",
        index,
        seat,
        ahead(seat, size.OFFICE_DESK_APPROACH_OFFSET_Z),
        PI,
        "sit",
        `desk-${index}`,
      );
    }),
    ...many(6 * layout.meetingRoomCount, (index) => {
      const seat = room.officeMeetingSeatPosition(index, layout);
      const facing = room.officeMeetingAgentRotationY(index, layout);
      return slot(
        `meeting-${index}`,
        "meeting",
        index,
        seat,
        ahead(seat, facing ? size.MEETING_CHAIR_APPROACH : -size.MEETING_CHAIR_APPROACH),
        facing,
        "sit",
        `meeting-${index}`,
      );
    }),
    ...many(3, (index) =>
      slot(
        `lounge-${index}`,
        "lounge",
        index,
        room.officeLoungeSeatPosition(layout, index),
        room.officeLoungeApproachPosition(layout, index),
        size.LOUNGE_AGENT_ROTATION_Y,
        "sit",
        `lounge-${index}`,
      ),
    ),
    ...many(2, (index) => {
      const stand = room.officeCoffeePosition(layout, index);
      return slot(`coffee-${index}`, "coffee", index, stand, stand, PI, "stand", `coffee-${index}`);
    }),
    ...many(3, (index) =>
      slot(
        `smoking-${index}`,
        "smoking",
        index,
        room.officeSmokingPosition(layout, index),
        room.officeSmokingApproachPosition(layout, index),
        PI,
        "sit",
        `smoking-${index}`,
      ),
    ),
    ...many(room.officeTreadmillCount(layout), (index) => {
      const [x, y, z] = room.officeTreadmillPosition(layout, index);
      return slot(
        `treadmill-${index}`,
        "treadmill",
        index,
        [x, y, z],
        [x + size.TREADMILL_APPROACH_LOCAL_X, size.OFFICE_FLOOR_Y, z],
        PI / 2,
        "stand",
        `treadmill-${index}`,
      );
    }),
    slot(
      "workout-0",
      "workout",
      0,
      [matX, matY, matZ],
      [matX, matY, matZ + 0.95],
      0,
      "stand",
      size.EXERCISE_MAT_RESERVATION_GROUP,
    ),
    slot("barbell-0", "barbell", 0, lift, ahead(lift, 0.2), PI, "stand", "barbell-0"),
    ...many(2, (index) => {
      const { activityPosition, approachPosition, rotationY } = room.officeRestroomStallPlacement(layout, index);
      return slot(
        `restroom-${index}`,
        "restroom",
        index,
        activityPosition,
        approachPosition,
        rotationY,
        "sit",
        `restroom-${index}`,
      );
    }),
  ];
}
