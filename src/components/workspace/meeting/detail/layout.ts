const SUMMARY_MIN_WIDTH = 420;
const REFERENCE_MIN_WIDTH = 280;
const [USUAL_WIDTH, USUAL_SHARE] = [400, 0.4];
/** Narrower pages show one thing at a time. */
const BOTH_MIN_WIDTH = 560;

/** How wide the transcript may be beside the report, on a page of this width. */
export function meetingDetailWidthLimits(width: number | undefined) {
  if (!width || width <= 0) {
    return { minWidth: REFERENCE_MIN_WIDTH, maxWidth: USUAL_WIDTH, defaultWidth: USUAL_WIDTH, canResize: false };
  }
  const defaultWidth = Math.min(USUAL_WIDTH, Math.round(width * USUAL_SHARE));
  if (width <= SUMMARY_MIN_WIDTH + REFERENCE_MIN_WIDTH)
    return { minWidth: defaultWidth, maxWidth: defaultWidth, defaultWidth, canResize: false };
  return {
    minWidth: REFERENCE_MIN_WIDTH,
    maxWidth: Math.floor(width - SUMMARY_MIN_WIDTH),
    defaultWidth,
    canResize: true,
  };
}

export const fitsBoth = (width: number): boolean => width >= BOTH_MIN_WIDTH;
