export const OFFICE_COMPLETION_TRANSFER_DURATION_MS = 1900;

interface Pixel {
  x: number;
  y: number;
}
interface Shown extends Pixel {
  opacity: number;
  scale: number;
}
export interface OfficeCompletionTransferFrame {
  /** At the speaker's mouth. */
  shout: Shown;
  /** What was said, on its way. */
  reply: Shown;
  trailOpacity: number;
  /** How much the card that receives it lights up. */
  panelPulse: number;
  complete: boolean;
}

const { hypot, max, min, PI, sin } = Math;
const clamped = (value: number) => max(0, min(1, value));
const smooth = (value: number) => clamped(value) ** 2 * (3 - 2 * clamped(value));
const between = (from: number, by: number, to: number, share: number) =>
  (1 - share) ** 2 * from + 2 * (1 - share) * share * by + share ** 2 * to;

/** An answer flies in an arc from whoever has finished to the card on which it can be read. */
export function officeCompletionTransferFrame(
  source: Pixel,
  target: Pixel,
  elapsedMs: number,
): OfficeCompletionTransferFrame {
  const part = clamped(elapsedMs / OFFICE_COMPLETION_TRANSFER_DURATION_MS);
  const appeared = smooth(part / 0.1);
  const way = smooth((part - 0.16) / 0.68);
  const height = min(132, 72 + 0.09 * hypot(target.x - source.x, target.y - source.y));
  const top = { x: source.x + 0.42 * (target.x - source.x), y: min(source.y, target.y) - height };
  const opacity = smooth((part - 0.14) / 0.08) * (1 - smooth((part - 0.78) / 0.12));
  return {
    shout: {
      x: source.x,
      y: source.y - 28,
      opacity: appeared * (1 - smooth((part - 0.24) / 0.16)),
      scale: 0.68 + 0.42 * appeared - 0.1 * smooth((part - 0.2) / 0.2),
    },
    reply: {
      x: between(source.x, top.x, target.x, way),
      y: between(source.y - 8, top.y, target.y, way),
      opacity,
      scale: 0.96 - 0.38 * way,
    },
    trailOpacity: opacity * (1 - way) * 0.58,
    panelPulse: part < 0.76 ? 0 : sin(PI * clamped((part - 0.76) / 0.24)),
    complete: elapsedMs >= OFFICE_COMPLETION_TRANSFER_DURATION_MS,
  };
}
