import * as size from "./dimensions.ts";
import type { Triple } from "./geometry.ts";
import { officeModelSizes, type OfficeModelPath } from "./model-sizes.ts";
import { officeForecourtFenceSegments } from "./parcels.ts";
import * as room from "./room-layout.ts";
import type { OfficeRoomLayout } from "./room-layout.ts";
import type { OfficeSpatialObject } from "./spatial-object.ts";
import { officeEnvelopeWallObjects, officeWindowPlacements } from "./walls.ts";

const { PI } = Math;
const upright: Triple = [1, 1, 1];

interface Placing {
  at: readonly [x: number, z: number];
  /** Height of the origin; what hangs on a wall has its lower edge there. */
  y?: number;
  turned?: number;
  model?: OfficeModelPath;
  covers?: readonly [width: number, depth: number] | null;
  scale?: Triple;
  more?: Partial<OfficeSpatialObject>;
}
function piece(
  id: string,
  kind: string,
  zone: string,
  { at: [x, z], y = 0, turned = 0, model, covers, scale = upright, more }: Placing,
): OfficeSpatialObject {
  const own = model && officeModelSizes[model];
  const covered = covers === undefined && own ? ([own[0] * scale[0], own[2] * scale[2]] as const) : covers;
  return {
    id,
    kind,
    zone,
    position: [x, y, z],
    rotationY: turned,
    scale,
    footprint: covered ? { width: covered[0], depth: covered[1], localSpace: true } : null,
    ...(model ? { model: model.split("/").at(-1)! } : {}),
    ...more,
  };
}

function workstations(layout: OfficeRoomLayout, stationCount: number): OfficeSpatialObject[] {
  return Array.from({ length: stationCount }, (_, index) => {
    const [gridX, , gridZ] = room.officeGridPosition(index, stationCount);
    const [x, z] = [layout.workCenterX + gridX, layout.workCenterZ + gridZ + size.OFFICE_STATION_ORIENTATION.deskZ];
    return [
      piece(`station-desk-${index}`, "station-desk", "work", { at: [x, z], model: "furniture/workstation-desk" }),
      piece(`station-chair-${index}`, "station-chair", "work", {
        at: [x, z + size.WORKSTATION_SEAT_LOCAL_Z],
        model: "furniture/workstation-chair",
      }),
      piece(`station-accessories-${index}`, "station-accessories", "work", {
        at: [x - 1.42, z + 0.68],
        model: "furniture/workstation-waste-bin",
      }),
    ];
  }).flat();
}

function meetingRooms(layout: OfficeRoomLayout): OfficeSpatialObject[] {
  const x = layout.meetingCenterX;
  return room.officeMeetingCenterZs(layout).flatMap((z, index) => {
    const name = index ? `-${index}` : "";
    return [
      piece(`meeting-table${name}`, "meeting-table", "meeting", {
        at: [x, z],
        covers: [size.MEETING_TABLE.width, size.MEETING_TABLE.depth],
      }),
      ...(["back", "front"] as const).flatMap((row) =>
        [-1.7, 0, 1.7].map((aside, column) =>
          piece(`meeting-chair${name}-${row}-${column}`, "meeting-chair", "meeting", {
            at: [x + aside, z + (row === "back" ? -1.55 : 1.55)],
            turned: row === "back" ? PI : 0,
            model: "furniture/meeting-chair-office",
          }),
        ),
      ),
      ...[-1, 1].map((side) =>
        piece(`meeting-divider${name}-${side < 0 ? "left" : "right"}`, "meeting-divider", "meeting", {
          at: [x + side * 3.6, z],
          covers: [0.12, 3.4],
        }),
      ),
    ];
  });
}

function loungeAndUtility({
  loungeCenterX: x,
  loungeCenterZ: z,
  breakCenterX: middle,
  roomDepth,
}: OfficeRoomLayout): OfficeSpatialObject[] {
  const back = -roomDepth / 2;
  return [
    piece("lounge-sofa", "lounge-sofa", "lounge", {
      at: [x + size.LOUNGE_SOFA_OFFSET_X, z],
      model: "furniture/sofa-three-seat",
    }),
    piece("lounge-table", "lounge-table", "lounge", { at: [x + 1.15, z], model: "furniture/coffee-table-oval" }),
    piece("lounge-lamp", "lounge-lamp", "lounge", { at: [x + 2.3, z - 0.9], model: "furniture/floor-lamp" }),
    piece("utility-storage", "utility-storage", "utility", {
      at: [middle - 3.6, back + 0.42],
      model: "furniture/detective-lockers",
    }),
    piece("utility-bookshelf", "utility-bookshelf", "utility", {
      at: [middle - 2.1, back + 0.4],
      model: "furniture/detective-bookshelf",
    }),
    piece("utility-fridge", "utility-fridge", "utility", {
      at: [middle - 0.85, back + 0.5],
      model: "furniture/kitchen-fridge",
    }),
    piece("utility-coffee-counter", "utility-coffee-counter", "utility", {
      at: [middle + 0.75, back + 0.5],
      model: "furniture/coffee-counter",
    }),
    piece("utility-water-cooler", "utility-water-cooler", "utility", {
      at: [middle + 2.2, back + 0.42],
      covers: [0.54, 0.52],
    }),
  ];
}

function gym(layout: OfficeRoomLayout): OfficeSpatialObject[] {
  const back = -layout.roomDepth / 2;
  const { mat, barbell } = size.OFFICE_GYM_ACTIVITY_LAYOUT;
  return [
    ...Array.from({ length: room.officeTreadmillCount(layout) }, (_, index) => {
      const [x, , z] = room.officeTreadmillPosition(layout, index);
      return piece(`gym-treadmill-${index}`, "gym-treadmill", "gym", { at: [x, z], model: "furniture/treadmill" });
    }),
    // One steps on a mat, so it stands in nobody's way.
    piece("gym-exercise-mats", "gym-exercise-mats", "gym", {
      at: [layout.gymCenterX + mat.x, back + mat.fromBack],
      covers: null,
      scale: [mat.width, 1, mat.depth],
    }),
    piece("gym-barbell-station", "gym-barbell-station", "gym", {
      at: [layout.gymCenterX + barbell.x, back + barbell.fromBack],
      covers: [barbell.width, barbell.depth],
    }),
    piece("gym-wall-television", "gym-wall-television", "gym", {
      at: [layout.gymCenterX - 2.9, back + 0.12],
      y: 1.35,
      covers: null,
      more: { wallMounted: true },
    }),
  ];
}

/** Across the side street: two stalls behind a lobby with a sink. */
function restroom(layout: OfficeRoomLayout): OfficeSpatialObject[] {
  const [x, z] = [layout.restroomCenterX, layout.restroomCenterZ];
  const [halfWidth, halfDepth, thick, opening] = [
    size.OFFICE_RESTROOM_WIDTH / 2,
    size.OFFICE_RESTROOM_DEPTH / 2,
    0.12,
    size.OFFICE_RESTROOM_STALL_OPENING,
  ];
  const outside = { exterior: true } as const;
  const wall = (id: string, dx: number, dz: number, width: number, depth: number) =>
    piece(`restroom-${id}`, "restroom-wall", "restroom", {
      at: [x + dx, z + dz],
      covers: [width, depth],
      more: outside,
    });
  const stallFront = -0.14;
  const stalls = [-1.2, 1.2].flatMap((middle, stall) => {
    const [from, to] = stall ? [0.07, halfWidth - thick - 0.01] : [-halfWidth + thick + 0.01, -0.07];
    const [left, right] = [middle - opening / 2, middle + opening / 2];
    return [
      wall(`stall-${stall}-left`, (from + left) / 2, stallFront, left - from, thick),
      wall(`stall-${stall}-right`, (right + to) / 2, stallFront, to - right, thick),
    ];
  });
  const door = size.OFFICE_RESTROOM_ENTRY_X_OFFSET;
  const [inside, half] = [halfWidth - thick - 0.01, 0.6];
  const [leftFront, rightFront] = [door - half + inside, inside - door - half];
  return [
    wall("back", 0, -halfDepth + thick / 2, size.OFFICE_RESTROOM_WIDTH, thick),
    wall("left", -halfWidth + thick / 2, 0.06, thick, size.OFFICE_RESTROOM_DEPTH - 0.13),
    wall("right", halfWidth - thick / 2, 0.06, thick, size.OFFICE_RESTROOM_DEPTH - 0.13),
    wall("between", 0, (-halfDepth + stallFront) / 2 + 0.02, thick, halfDepth + stallFront - 0.28),
    ...stalls,
    // Between both halves of the front one walks in.
    wall("front-left", -inside + leftFront / 2, halfDepth - thick / 2, leftFront, thick),
    wall("front-right", inside - rightFront / 2, halfDepth - thick / 2, rightFront, thick),
    ...[0, 1].flatMap((stall) => {
      const [toiletX, , toiletZ] = room.officeRestroomStallPlacement(layout, stall).toiletPosition;
      return [
        piece(`restroom-toilet-${stall}`, "restroom-toilet", "restroom", {
          at: [toiletX, toiletZ],
          model: "furniture/bathroom-toilet",
          more: outside,
        }),
        piece(`restroom-toilet-paper-${stall}`, "restroom-toilet-paper", "restroom", {
          at: [x + (stall ? 0.14 : -0.14), toiletZ + 0.5],
          y: 0.7,
          turned: stall ? PI / 2 : -PI / 2,
          model: "furniture/bathroom-toilet-paper",
          covers: null,
          more: { ...outside, wallMounted: true },
        }),
      ];
    }),
    piece("restroom-sink", "restroom-sink", "restroom", {
      at: [x - 1.5, z + 2.05],
      turned: PI,
      model: "furniture/bathroom-sink",
      more: outside,
    }),
    piece("restroom-mirror", "restroom-mirror", "restroom", {
      at: [x - 1.5, z + halfDepth - thick - 0.04],
      y: size.OFFICE_RESTROOM_MIRROR_Y,
      turned: PI,
      model: "furniture/bathroom-mirror",
      covers: null,
      more: { ...outside, wallMounted: true },
    }),
  ];
}

/** Everything of the generated room, as it is drawn and walked around. */
export function officeSpatialObjects(layout: OfficeRoomLayout, stationCount: number): OfficeSpatialObject[] {
  const [benchX, , benchZ] = room.officeEntryBenchPosition(layout);
  const exterior = room.officeExteriorLayout(layout);
  return [
    ...officeEnvelopeWallObjects(layout),
    ...officeWindowPlacements(layout),
    ...workstations(layout, stationCount),
    ...meetingRooms(layout),
    ...loungeAndUtility(layout),
    ...gym(layout),
    ...room
      .officePlantPlacements(layout)
      .map(({ id, position, scale, model }) =>
        piece(id, "plant", "decor", { at: position, model: `furniture/${model}`, scale: [scale, scale, scale] }),
      ),
    piece("entry-bench", "entry-bench", "entry", {
      at: [benchX, benchZ],
      covers: [size.OFFICE_ENTRY_BENCH_FOOTPRINT.width, size.OFFICE_ENTRY_BENCH_FOOTPRINT.depth],
      more: { exterior: true },
    }),
    ...restroom(layout),
    piece("restroom-crosswalk", "restroom-crosswalk", "exterior", {
      at: [exterior.restroomCrosswalkCenterX, exterior.sideDoorCenterZ],
      covers: null,
      scale: [exterior.roadWidth, 1, size.OFFICE_RESTROOM_CROSSWALK_DEPTH],
      more: { exterior: true },
    }),
    ...officeForecourtFenceSegments(layout).map(({ id, position: [x, y, z], length }) =>
      piece(id, "forecourt-fence", "exterior", {
        at: [x, z],
        y,
        covers: [length, 0.08],
        scale: [length, 1, 1],
        more: { exterior: true },
      }),
    ),
  ];
}
