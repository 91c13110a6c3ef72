export const PILL_HEIGHT = 40;
/** With all its buttons; the room is kept for them, so that unfolding moves nothing. */
export const PILL_WIDTH = 232;
const [TOP_GAP, CONTROL_GAP, HEADER_HEIGHT] = [8, 12, 56];

type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom" | "width">;
type Header = { rect: Box; controls: readonly Box[] };

/** In the middle at the top, and below the page's bar where that has something in the way. */
export function meetingRecordingPillPosition(surface: Box, expandedWidth: number, headers: readonly Header[]) {
  const left = surface.left + surface.width / 2;
  const [from, to] = [left - expandedWidth / 2 - CONTROL_GAP, left + expandedWidth / 2 + CONTROL_GAP];
  const [top, bottom] = [surface.top + TOP_GAP, surface.top + TOP_GAP + PILL_HEIGHT];
  const relevant = headers.filter(
    ({ rect }) => rect.bottom > top && rect.top < bottom && rect.left < surface.right && rect.right > surface.left,
  );
  const isInTheWay = ({ left, right, top: begin, bottom: end }: Box) =>
    left < to && right > from && end > top - CONTROL_GAP && begin < bottom + CONTROL_GAP;
  const collides = relevant.some(({ controls }) => controls.some(isInTheWay));
  const isNarrow = surface.width < expandedWidth + 2 * (TOP_GAP + CONTROL_GAP);
  if (!collides && !isNarrow) return { left, top };
  return { left, top: TOP_GAP + Math.max(surface.top + HEADER_HEIGHT, ...relevant.map(({ rect }) => rect.bottom)) };
}

/** Undefined for what nobody can see or press. */
export function visibleRect(element: Element): DOMRect | undefined {
  if (element.closest("[hidden], [aria-hidden=true], [inert]")) return undefined;
  const { display, visibility, opacity } = getComputedStyle(element);
  if (display === "none" || visibility === "hidden" || opacity === "0") return undefined;
  const rect = element.getBoundingClientRect();
  return rect.width && rect.height ? rect : undefined;
}
