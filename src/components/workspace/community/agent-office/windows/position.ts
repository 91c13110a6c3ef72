export interface OfficeWindowMetrics {
  containerWidth: number;
  containerHeight: number;
  windowWidth: number;
  windowHeight: number;
}
export interface OfficeWindowPosition {
  left: number;
  top: number;
}
export type OfficeWindowPlacement =
  | { kind: "center" | "bottom-center" | "bottom-left"; inset?: number }
  /** Moved to the left by so much, for those that stand side by side. */
  | { kind: "top-right"; inset?: number; shift?: number }
  | ({ kind: "point" } & OfficeWindowPosition);

const DEFAULT_MACOS_TITLEBAR_HEIGHT = 40;
const { max, min, abs } = Math;

export function initialOfficeWindowPosition(
  placement: OfficeWindowPlacement,
  { containerWidth, containerHeight, windowWidth, windowHeight }: OfficeWindowMetrics,
): OfficeWindowPosition {
  const centred = (containerWidth - windowWidth) / 2;
  switch (placement.kind) {
    case "point":
      return { left: placement.left, top: placement.top };
    case "center":
      return { left: centred, top: (containerHeight - windowHeight) / 2 };
    case "bottom-center":
      return { left: centred, top: containerHeight - windowHeight - (placement.inset ?? 20) };
    case "bottom-left":
      return { left: placement.inset ?? 16, top: containerHeight - windowHeight - (placement.inset ?? 16) };
    case "top-right":
      return {
        left: containerWidth - windowWidth - (placement.inset ?? 16) - (placement.shift ?? 0),
        top: placement.inset ?? 16,
      };
  }
}

/** Inside the container, or at its upper left corner when it doesn't fit. */
export function clampOfficeWindowPosition(
  { left, top }: OfficeWindowPosition,
  { containerWidth, containerHeight, windowWidth, windowHeight }: OfficeWindowMetrics,
  inset: number,
  topInset = inset,
): OfficeWindowPosition {
  return {
    left: min(max(left, inset), max(inset, containerWidth - windowWidth - inset)),
    top: min(max(top, topInset), max(topInset, containerHeight - windowHeight - inset)),
  };
}

/** How far from the top a window has to stay, so that the system's title bar never lies over it. */
export function officeWindowTopInset(container: Element, boundsInset: number): number {
  const root = document.documentElement;
  const isCovered =
    root.classList.contains("morvane-desktop-macos") && !document.querySelector("[data-agent-office-active='true']");
  if (!isCovered) return boundsInset;
  const height = Number.parseFloat(getComputedStyle(root).getPropertyValue("--desktop-titlebar-height"));
  const bar = Number.isNaN(height) ? DEFAULT_MACOS_TITLEBAR_HEIGHT : height;
  return max(boundsInset, bar - container.getBoundingClientRect().top);
}

export interface OfficeWindowBox {
  left: number;
  top: number;
  right: number;
  bottom: number;
}
const rangesOverlap = (from: number, to: number, otherFrom: number, otherTo: number, slack: number) =>
  from <= otherTo + slack && to >= otherFrom - slack;

/** Beside its neighbours, in line with them, when it is nearly there. */
export function snappedOfficeWindowPosition(
  { left, top }: OfficeWindowPosition,
  { width, height }: { width: number; height: number },
  peers: readonly OfficeWindowBox[],
  distance: number,
  gap: number,
): OfficeWindowPosition {
  const snapped = { left, top };
  let [bestAcross, bestDown] = [distance + 1, distance + 1];
  const inLine = (wished: number, candidates: readonly number[]) =>
    candidates.find((candidate) => abs(candidate - wished) <= distance);
  for (const peer of peers) {
    const isBeside = rangesOverlap(top, top + height, peer.top, peer.bottom, distance);
    const isAbove = rangesOverlap(left, left + width, peer.left, peer.right, distance);
    let [hasNewLeft, hasNewTop] = [false, false];
    for (const candidate of isBeside ? [peer.left - width - gap, peer.right + gap] : []) {
      const far = abs(candidate - left);
      if (far > distance || far >= bestAcross) continue;
      [snapped.left, bestAcross, hasNewLeft] = [candidate, far, true];
    }
    for (const candidate of isAbove ? [peer.top - height - gap, peer.bottom + gap] : []) {
      const far = abs(candidate - top);
      if (far > distance || far >= bestDown) continue;
      [snapped.top, bestDown, hasNewTop] = [candidate, far, true];
    }
    if (hasNewLeft) snapped.top = inLine(top, [peer.top, peer.bottom - height]) ?? snapped.top;
    if (hasNewTop) snapped.left = inLine(left, [peer.left, peer.right - width]) ?? snapped.left;
  }
  return snapped;
}
