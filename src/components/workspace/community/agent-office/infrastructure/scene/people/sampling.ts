import type { OfficeRenderBudget } from "../../../performance/render-budget.ts";

export interface SampledFigure {
  /** As the eye has it: metres from the middle of the picture, and more the smaller everything is. */
  distance: number;
  /** It walks, or goes over from one clip to the next: that has to be smooth. */
  isBusy: boolean;
  /** Seconds on the office's clock, when it last got a pose. */
  posedAt: number;
}
const NEAR = 30;
const MIDDLE = 50;
const SMOOTH_FPS = 55;

/** How far away something seems in a picture without perspective. */
export const apparentDistance = (metresFromMiddle: number, pixelsPerMetre: number): number =>
  metresFromMiddle + 600 / pixelsPerMetre;

/** Who gets a new pose now: those who move, then the nearest, each no more often than one can see. */
export function dueForPose<Figure extends SampledFigure>(
  figures: readonly Figure[],
  budget: OfficeRenderBudget,
  seconds: number,
): Figure[] {
  if (budget.nearAnimationFps <= 0) return [];
  const most = budget.maxAnimatedResidents;
  const chosen =
    figures.length > most
      ? [...figures]
          .sort((left, right) => Number(right.isBusy) - Number(left.isBusy) || left.distance - right.distance)
          // However many walk, none of them slides.
          .filter(({ isBusy }, index) => isBusy || index < most)
      : figures;
  return chosen.filter(({ distance, isBusy, posedAt }) => {
    const { nearAnimationFps, midAnimationFps, farAnimationFps } = budget;
    const rate = distance < NEAR ? nearAnimationFps : distance < MIDDLE ? midAnimationFps : farAnimationFps;
    return isBusy || rate >= SMOOTH_FPS || seconds - posedAt >= 1 / rate - 0.004 || seconds < posedAt;
  });
}
