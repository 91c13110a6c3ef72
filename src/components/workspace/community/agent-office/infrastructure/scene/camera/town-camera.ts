import { Camera } from "@babylonjs/core/Cameras/camera.js";
import { ArcRotateCamera } from "@babylonjs/core/Cameras/arcRotateCamera.js";
import { Vector3 } from "@babylonjs/core/Maths/math.vector.js";
import type { Scene } from "@babylonjs/core/scene.js";
import type { Point, Triple } from "../../../domain/geometry.ts";
import type { OfficeRoomLayout } from "../../../domain/room-layout.ts";
import type { TownSight } from "../../../editing/pieces.ts";
import { apparentDistance } from "../people/sampling.ts";
import {
  clamp,
  FOCUS_RADIUS,
  furnishingCameraPose,
  overviewCameraPose,
  overviewCameraZoom,
  TOWN_LOWER_BETA_LIMIT,
  TOWN_ROTATION_RANGE_DEGREES,
  TOWN_UPPER_BETA_LIMIT,
  townBidirectionalCameraTargetBounds,
  townCameraRadiusLimits,
  townCameraTargetBounds,
  townCameraTransitionFrame,
  townOrthographicProjectionFrame,
  townScreenPoint,
  townSightAt,
  townViewportAwareCameraTargetBounds,
  type TownCameraPose,
} from "./pose.ts";

const TRANSITION_MS = 620;
const ZOOM_STEP = 1.22;
/** A house, in metres. */
const TALLEST = 16;

export type TownViewCommand = "reset" | "rotate-left" | "rotate-right" | "zoom-in" | "zoom-out";

/** The one camera: without perspective, within limits, and led back by "reset" from everywhere. */
export class TownCamera {
  readonly camera: ArcRotateCamera;
  readonly #canvas: HTMLCanvasElement;
  #room: OfficeRoomLayout;
  #overview: TownCameraPose;
  #pose: TownCameraPose;
  #transition: { from: TownCameraPose; to: TownCameraPose; startedAt: number; durationMs: number } | undefined;
  #focused: (() => Point | undefined) | undefined;
  #freeSpot: { x: number; y: number } | undefined;
  #isFurnishing = false;
  isReduced = false;

  constructor(scene: Scene, canvas: HTMLCanvasElement, room: OfficeRoomLayout, view?: TownCameraPose) {
    this.#canvas = canvas;
    this.#room = room;
    this.#overview = overviewCameraPose(room, ...this.#size());
    this.#pose = this.#overview;
    this.camera = new ArcRotateCamera("town-camera", 0, 1, 40, Vector3.Zero(), scene);
    this.camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
    this.camera.minZ = 0.1;
    this.camera.maxZ = 2000;
    // Its own controls would take the left button, which selects.
    this.camera.inputs.clear();
    if (view) this.#move(view);
    else this.apply();
  }

  /** What somebody has chosen to see. Undefined for the opening picture, which follows the size of the window. */
  get view(): TownCameraPose | undefined {
    const pose = this.#transition?.to ?? this.#pose;
    return pose === this.#overview ? undefined : pose;
  }

  get isMoving(): boolean {
    return this.#transition !== undefined;
  }
  /** It stays with somebody. */
  get isFollowing(): boolean {
    return this.#focused !== undefined;
  }

  /** How many pixels are drawn for a metre. */
  get sharpness(): number {
    const { orthoLeft, orthoRight } = this.camera;
    return this.camera.getEngine().getRenderWidth() / ((orthoRight ?? 1) - (orthoLeft ?? 0));
  }

  /** How far away a place seems from here. */
  distanceOf({ x, z }: Point): number {
    const [targetX, , targetZ] = this.#pose.target;
    return apparentDistance(Math.hypot(x - targetX, z - targetZ), this.#pixelsPerMetre());
  }

  /** A new room keeps the view, unless nobody has touched it. */
  setRoom(room: OfficeRoomLayout): void {
    this.#room = room;
    this.#frame();
    this.apply();
  }
  #frame(): void {
    const before = this.#overview;
    const poseFor = this.#isFurnishing ? furnishingCameraPose : overviewCameraPose;
    this.#overview = poseFor(this.#room, ...this.#size());
    if (this.#pose === before) this.#pose = this.#overview;
    if (this.#transition?.to === before) this.#transition.to = this.#overview;
  }
  /** Who hasn't chosen a view sees the whole room beside the furniture that there is to have. */
  setFurnishing(isFurnishing: boolean, now: number): void {
    if (isFurnishing === this.#isFurnishing) return;
    const [from, isChosen] = [this.#pose, this.view !== undefined];
    this.#isFurnishing = isFurnishing;
    this.#frame();
    if (isChosen) return;
    this.#pose = from;
    this.#go(this.#overview, now, true);
  }

  /** Along its way, or after whom it follows. */
  step(now: number): void {
    const place = this.#focused?.();
    const followed = (pose: TownCameraPose) => (place ? { ...pose, target: this.#beside(place, pose) } : pose);
    if (this.#transition) {
      // Who walks is somewhere else by the time the picture gets there.
      this.#transition.to = followed(this.#transition.to);
      const { pose, complete } = townCameraTransitionFrame(this.#transition, now);
      this.#pose = complete ? this.#transition.to : pose;
      if (complete) this.#transition = undefined;
    } else this.#pose = followed(this.#pose);
    this.apply();
  }

  focus(place: () => Point | undefined, now: number): void {
    const at = place();
    if (!at) return;
    this.#focused = place;
    const radius = Math.max(FOCUS_RADIUS, this.#limits().minimum);
    const pose = { ...this.#pose, radius };
    this.#go({ ...pose, target: this.#beside(at, pose) }, now, true);
  }

  /** Where on the canvas whom one looks at is seen whole. */
  setFreeSpot(spot: { x: number; y: number }, now: number): void {
    const { x, y } = this.#freeSpot ?? {};
    if (x === spot.x && y === spot.y) return;
    this.#freeSpot = spot;
    if (this.#focused) this.focus(this.#focused, now);
  }

  /** Whom one looks at isn't hidden by windows. */
  #beside({ x, z }: Point, { alpha, beta, radius }: TownCameraPose): Triple {
    const [width, height] = this.#size();
    const spot = this.#freeSpot ?? { x: width / 2, y: height / 2 };
    const scale = this.#pixelsPerMetre(radius);
    const right = (spot.x - width / 2) / scale;
    const away = (height / 2 - spot.y) / scale / Math.cos(beta);
    return [
      x - right * Math.sin(alpha) + away * Math.cos(alpha),
      0.9,
      z + right * Math.cos(alpha) + away * Math.sin(alpha),
    ];
  }

  /** Brings a place into the middle that can't be seen, or only at the edge. */
  reveal(place: Point, margin: { top: number; bottom: number; aside: number }, now: number): void {
    const [width, height] = this.#size();
    const { x, y } = this.project(place);
    const { top, bottom, aside } = margin;
    if (x >= aside && x <= width - aside && y >= top && y <= height - bottom) return;
    this.#freeSpot = { x: width / 2, y: (top + height - bottom) / 2 };
    this.#free();
    this.#go({ ...this.#pose, target: this.#beside(place, this.#pose) }, now, true);
  }

  /** Back to the opening picture. */
  overview(now: number): void {
    this.#focused = undefined;
    this.#go(this.#overview, now, true);
  }

  command(command: TownViewCommand, now: number): void {
    this.#focused = undefined;
    if (command === "reset") return this.#go(this.#overview, now, false);
    this.#transition = undefined;
    const { alpha, radius } = this.#pose;
    const turned = { "rotate-left": -Math.PI / 12, "rotate-right": Math.PI / 12 }[command as string];
    this.#move(
      turned ? { alpha: alpha + turned } : { radius: command === "zoom-in" ? radius / ZOOM_STEP : radius * ZOOM_STEP },
    );
  }

  orbit(dx: number, dy: number): void {
    this.#free();
    this.#move({ alpha: this.#pose.alpha + dx * 0.006, beta: this.#pose.beta - dy * 0.006 });
  }

  /** The floor stays under the pointer. */
  pan(dx: number, dy: number): void {
    this.#free();
    const { alpha, beta, target } = this.#pose;
    const scale = 1 / this.#pixelsPerMetre();
    const [aside, away] = [-dx * scale, (dy * scale) / Math.max(0.18, Math.cos(beta))];
    this.#move({
      target: [
        target[0] + aside * Math.sin(alpha) - away * Math.cos(alpha),
        target[1],
        target[2] - aside * Math.cos(alpha) - away * Math.sin(alpha),
      ],
    });
  }

  /** Where a point of the town lies on the canvas. */
  project(point: Readonly<Point>): { x: number; y: number } {
    return townScreenPoint(point, this.#pose, this.#pixelsPerMetre(), ...this.#size());
  }

  /** What lies under a place of the canvas. */
  sightAt(x: number, y: number): TownSight {
    return townSightAt({ x, y }, this.#pose, this.#pixelsPerMetre(), ...this.#size());
  }

  /** What lies under the pointer stays there. */
  zoom(by: number, at?: { x: number; y: number }): void {
    this.#free();
    const before = at && this.sightAt(at.x, at.y).floor;
    this.#move({ radius: this.#pose.radius * Math.exp(clamp(by, -1, 1)) });
    if (!before) return;
    const { floor } = this.sightAt(at.x, at.y);
    const [x, y, z] = this.#pose.target;
    this.#move({ target: [x + before.x - floor.x, y, z + before.z - floor.z] });
  }

  /** A window of another size may show more of the town than there is. */
  resize(): void {
    this.#frame();
    const isFree = !this.#focused && !this.#transition && this.#pose !== this.#overview;
    if (isFree) this.#move({});
    else this.apply();
  }

  /** Brings what is wished for into the picture. */
  apply(): void {
    const { target, alpha, beta, radius } = this.#pose;
    const [width, height] = this.#size();
    const frame = townOrthographicProjectionFrame({
      width,
      height,
      zoom: overviewCameraZoom(this.#room, width, height),
      cameraRadius: radius,
      overviewRadius: this.#overview.radius,
    });
    const { camera } = this;
    camera.target.set(...(target as [number, number, number]));
    // However much there is to see: nothing may reach behind the camera, or the picture ends there.
    const nearest = ((frame?.halfHeight ?? 0) * Math.sin(beta) + TALLEST) / Math.cos(beta);
    Object.assign(camera, { alpha, beta, radius: Math.max(this.#overview.radius, nearest) });
    if (!frame) return;
    Object.assign(camera, {
      orthoLeft: -frame.halfWidth,
      orthoRight: frame.halfWidth,
      orthoTop: frame.halfHeight,
      orthoBottom: -frame.halfHeight,
    });
  }

  #free(): void {
    this.#focused = undefined;
    this.#transition = undefined;
  }
  #size(): [width: number, height: number] {
    return [Math.max(1, this.#canvas.clientWidth), Math.max(1, this.#canvas.clientHeight)];
  }
  #limits() {
    return townCameraRadiusLimits(this.#room, this.#overview.radius, ...this.#size());
  }
  #pixelsPerMetre(radius = this.#pose.radius): number {
    return (overviewCameraZoom(this.#room, ...this.#size()) * this.#overview.radius) / radius;
  }

  #go(to: TownCameraPose, now: number, isAnimated: boolean): void {
    if (!isAnimated || this.isReduced) {
      this.#transition = undefined;
      this.#pose = to;
      this.apply();
    } else this.#transition = { from: this.#pose, to, startedAt: now, durationMs: TRANSITION_MS };
  }

  #move(change: Partial<TownCameraPose>): void {
    const wished = { ...this.#pose, ...change };
    const range = (TOWN_ROTATION_RANGE_DEGREES * Math.PI) / 360;
    const { minimum, maximum } = this.#limits();
    const pose = {
      alpha: clamp(wished.alpha, this.#overview.alpha - range, this.#overview.alpha + range),
      beta: clamp(wished.beta, TOWN_LOWER_BETA_LIMIT, TOWN_UPPER_BETA_LIMIT),
      radius: clamp(wished.radius, minimum, maximum),
    };
    const [width, height] = this.#size();
    const scale = pose.radius / this.#overview.radius / overviewCameraZoom(this.#room, width, height) / 2;
    const authored = townCameraTargetBounds(this.#room);
    const seen = townViewportAwareCameraTargetBounds(
      pose,
      { halfWidth: width * scale, halfHeight: height * scale },
      authored,
    );
    const { minX, maxX, minZ, maxZ } = townBidirectionalCameraTargetBounds(seen, authored, this.#overview.target);
    const [x, y, z] = wished.target;
    const target: Triple = [clamp(x, minX, maxX), y, clamp(z, minZ, maxZ)];
    this.#pose = { ...pose, target };
    this.apply();
  }
}
