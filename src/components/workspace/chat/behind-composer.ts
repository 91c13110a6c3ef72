/** The look of a strip that stands out from behind the composer's upper edge. */
export const BEHIND_COMPOSER = "mx-2 -mb-4 rounded-card bg-canvas pt-1.5 pb-5.5 shadow-[inset_0_0_0_1px_var(--line)]";
