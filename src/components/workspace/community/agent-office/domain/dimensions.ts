/**
 * Every measure of the office and its town, once. They were tried together: with them nothing stands in anything else, and
 * every seat can be reached on foot, for 6 to 120 desks. Whoever changes one runs the tests of the office's plan.
 */

// Rooms and walls
export const OFFICE_MINIMUM_STATIONS = 6;
export const OFFICE_MAXIMUM_STATIONS = 120;
export const OFFICE_DESK_SPACING_X = 3.6;
export const OFFICE_DESK_SPACING_Z = 3.2;
export const OFFICE_WORK_AREA_RECLAIM_WIDTH = 0;
export const OFFICE_WORK_AREA_SHIFT_X = 0.9;
export const OFFICE_RESIZE_STEP = 1.44;
export const OFFICE_LAYOUT_GRID_SIZE = 0.36;
export const OFFICE_FLOOR_Y = 0.02;
export const OFFICE_WALL_HEIGHT = 3.2;
export const OFFICE_WALL_THICKNESS = 0.16;
export const OFFICE_WALL_SEGMENT_EPSILON = 0.001;
export const OFFICE_WINDOW_WIDTH = 2.52;
export const OFFICE_WINDOW_HEIGHT = 2.26;
export const OFFICE_WINDOW_DEPTH = 0.1;
export const OFFICE_WINDOW_CENTER_Y = 1.64;
export const OFFICE_ENTRY_X = 0;
export const OFFICE_ENTRY_DOORWAY_WIDTH = 2.75;
export const OFFICE_ENTRY_DOORWAY_HEIGHT = 2.5;
export const OFFICE_SIDE_DOOR_WIDTH = 1.6;
export const OFFICE_SIDE_DOORWAY_HEIGHT = 2.4;
export const OFFICE_PARTITION_WALL_HEIGHT = 2.6;
export const OFFICE_PARTITION_WALL_THICKNESS = 0.12;
export const OFFICE_PARTITION_WALL_BASE_LENGTH = 1.44;
export const OFFICE_PARTITION_WALL_MIN_LENGTH = 0.72;

// What a workstation consists of, along z from its origin; its user sits in front and looks back at the screens.
export const OFFICE_STATION_ORIENTATION = {
  deskZ: -0.6,
  seatZ: 0.28,
  characterX: 0,
  characterModelY: 0,
  characterModelZ: 0,
  monitorX: 0,
  monitorZ: -0.88,
  keyboardZ: -0.24,
} as const;
export const OFFICE_DESK_GEOMETRY = { width: 2.55, depth: 1.05, surfaceY: 0.78 } as const;
export const WORKSTATION_SEAT_LOCAL_Z = 0.88;
export const OFFICE_DESK_APPROACH_OFFSET_Z = 0.8;
export const OFFICE_WORKSTATION_DOCKING_POCKET_DEPTH = 0.5;

// Seats and what people do elsewhere
export const OFFICE_SEATED_ROOT_Y = 0.02;
export const LOUNGE_SEAT_ROOT_Y = 0.02;
export const OFFICE_RESTROOM_SEAT_ROOT_Y = 0.02;
export const OFFICE_SURFACE_SIT_TRAVEL_DISTANCE = 0.7;
export const LOUNGE_SOFA_OFFSET_X = -1.55;
export const LOUNGE_SEAT_LOCAL_OFFSETS_X = [-0.78, 0, 0.78] as const;
export const LOUNGE_APPROACH_LOCAL_Z = 1.18;
export const LOUNGE_AGENT_ROTATION_Y = 0;
export const MEETING_TABLE = { width: 4.6, depth: 1.8 } as const;
export const MEETING_CHAIR_APPROACH = 0.85;
export const TREADMILL_APPROACH_LOCAL_X = -1.82;
/** The belt's top, on which a runner stands. */
export const TREADMILL_ROOT_Y = 0.345;
export const OFFICE_GYM_EQUIPMENT_CLEARANCE = 0.75;
export const OFFICE_GYM_ACTIVITY_LAYOUT = {
  mat: { x: -2.9, fromBack: 2.9, width: 1.9, depth: 1.1 },
  barbell: { x: -0.2, fromBack: 0.75, width: 2.2, depth: 0.7, liftZ: 0.85 },
} as const;
/** What is seen of the mat, border and all, covers its place. */
export const OFFICE_EXERCISE_MAT_VISUAL = {
  width: 1.78,
  depth: 0.98,
  height: 0.024,
  bottomHeight: 0.026,
  borderWidth: 0.06,
  borderHeight: 0.016,
  centerOffsetX: 0,
} as const;
export const EXERCISE_MAT_RESERVATION_GROUP = "exercise-mat";
export const OFFICE_ENTRY_BENCH_FOOTPRINT = { width: 2.3, depth: 0.8 } as const;
export const OFFICE_ENTRY_BENCH_SEAT_OFFSETS_X = [0, -0.74, 0.74] as const;
export const OFFICE_ENTRY_BENCH_APPROACH_OFFSET_Z = -0.95;
export const OFFICE_ENTRY_BENCH_OFFSET = { x: 3.2, z: 3.1 } as const;

// The detached restroom
export const OFFICE_RESTROOM_WIDTH = 5.2;
export const OFFICE_RESTROOM_DEPTH = 5;
export const OFFICE_RESTROOM_FROM_SIDE_ROAD = 8.2;
export const OFFICE_RESTROOM_FROM_SIDE_DOOR = -4;
export const OFFICE_RESTROOM_ENTRY_X_OFFSET = 0.7;
export const OFFICE_RESTROOM_ENTRY_APPROACH_DISTANCE = 0.8;
export const OFFICE_RESTROOM_SEAT_REAR_OFFSET_Z = 0.1;
export const OFFICE_RESTROOM_STALL_OPENING = 0.95;
export const OFFICE_RESTROOM_MIRROR_Y = 0.38;

// Streets and gardens
export const OFFICE_EXPANSION_RESERVE_DEPTH = 5.6;
export const OFFICE_ROAD_SIDEWALK_DEPTH = 2;
export const OFFICE_ROAD_WIDTH = 6;
export const OFFICE_ROAD_SURFACE_Y = -0.011;
export const OFFICE_SIDE_GARDEN_WIDTH = 8.4;
export const OFFICE_SIDE_GARDEN_PARCEL_INSET = 0.3;
export const OFFICE_SIDE_GARDEN_FENCE_INSET = 0.3;
export const OFFICE_SIDE_GARDEN_GATE_APPROACH_DISTANCE = 0.7;
export const OFFICE_ROAD_OPEN_END_EXTENSION = 26;
export const OFFICE_RESTROOM_CROSSWALK_DEPTH = 2.4;
export const OFFICE_EXTERIOR_FORECOURT_SURFACE_Y = -0.002;
export const OFFICE_EXTERIOR_FORECOURT_GRASS_CLEARANCE_RADIUS = 0.36;
export const OFFICE_EXTERIOR_ROAD_EXIT_OVERSCAN = 18;
export const OFFICE_EXTERIOR_TERRAIN_MARGIN = 14;
export const OFFICE_EXTERIOR_CAMERA_SAFETY_SKIRT = 8;
export const OFFICE_FORECOURT_FENCE = { roadEdgeInset: 0.22, outerInset: 0.3, gateWidth: 3.2 } as const;
export const NEIGHBOURHOOD_FENCE_BASE_LENGTH = 2.4;

// Walking
export const RESIDENT_RADIUS = 0.28;
/** Metres a second. */
export const OFFICE_WALKING_SPEED = 1.25;
/** Metres that somebody covers in a second of each clip: whoever is faster or slower plays it so, and no foot slides. */
export const CLIP_METRES_PER_SECOND = { Walking: OFFICE_WALKING_SPEED, Running: 3 } as const;
export const TOWN_NAVIGATION_CELL_SIZE = 0.14;
export const TOWN_NAVIGATION_CELL_HEIGHT = 0.1;
export const TOWN_NAVIGATION_PUBLIC_WIDTH = 1.6;
export const TOWN_NAVIGATION_SINGLE_FILE_WIDTH = 1.2;
export const TOWN_NAVIGATION_DOOR_OVERLAP_DEPTH = 0.9;
export const TOWN_FRONT_WALL_DOOR_JAMB_RELIEF = 0.14;
export const TOWN_NO_TARGET_CLEARANCE = 0.12;
export const TOWN_FRONT_ENTRY_NO_TARGET_DEPTH = 0.95;

// The overview camera, seen from the middle of the room
export const OFFICE_OVERVIEW_CAMERA_POSITION = [13.6, 24.8, 28.3] as const;
export const OFFICE_CAMERA_MAX_ZOOM = 150;

// The second layout
export const REFERENCE_WORKSTATION_COUNT = 6;
export const REFERENCE_WORKSTATION_SPACING_X = 3.6;
export const REFERENCE_WORKSTATION_SPACING_Z = 3.6;
export const TOWN_DEFAULT_LAYOUT_V2_MINIMUM_SIZE = { width: 28.8, depth: 20 } as const;

export const TOWN_LAYOUT_LIMITS = {
  furnitureInstances: 120,
  lightFixtures: 24,
  rugs: 24,
  customLayoutsPerAccount: 12,
  historyEntries: 60,
} as const;
