export type FaceBox = readonly [x1: number, y1: number, x2: number, y2: number];
type Size = { width: number; height: number };

/** A face fills this part of its round picture. */
const FACE_PART = 0.62;

export const isFaceBBox = (box: FaceBox | undefined): box is FaceBox =>
  box !== undefined && box.every((edge) => edge >= 0 && edge <= 1) && box[2] > box[0] && box[3] > box[1];

/** Where a photo lies in a small frame, so that the face is in its middle. The photo always fills the frame. */
export function getFaceCropImageStyle([x1, y1, x2, y2]: FaceBox, natural: Size, container: Size) {
  const { width, height } = natural;
  const least = Math.max(container.width / width, container.height / height);
  const face = Math.max((x2 - x1) * width, (y2 - y1) * height);
  const scale = Math.max(least, (Math.min(container.width, container.height) * FACE_PART) / face);
  if (!Number.isFinite(scale) || scale <= 0) return undefined;
  const shown = { width: width * scale, height: height * scale };
  const start = (middle: number, all: number, room: number) =>
    Math.min(0, Math.max(room - all, room / 2 - middle * all));
  return {
    ...shown,
    left: start((x1 + x2) / 2, shown.width, container.width),
    top: start((y1 + y2) / 2, shown.height, container.height),
  };
}
