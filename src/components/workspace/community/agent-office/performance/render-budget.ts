/** How much drawing a team of this size may cost. */
export type OfficeRenderTier = "quality" | "balanced" | "crowd" | "massive";
export interface OfficeRenderBudget {
  tier: OfficeRenderTier;
  renderPaused: boolean;
  renderScale: number;
  maxAnimatedResidents: number;
  nearAnimationFps: number;
  midAnimationFps: number;
  farAnimationFps: number;
  maxRealtimeLocalLights: number;
  maxRealtimeShadowCasters: number;
  hiddenFrameIntervalMs: number;
  backgroundFrameIntervalMs: number;
}
export interface OfficeRenderConditions {
  residentCount: number;
  darkMode: boolean;
  cameraInteracting: boolean;
  reducedMotion: boolean;
  hidden: boolean;
}

export const OFFICE_HIDDEN_FRAME_INTERVAL_MS = 10_000;
const { max, min, round } = Math;
const LEAST_SCALE = 0.65;

export function officeRenderTier(residentCount: number): OfficeRenderTier {
  if (residentCount <= 5) return "quality";
  if (residentCount <= 15) return "balanced";
  return residentCount <= 50 ? "crowd" : "massive";
}

/** Scale, figures that move, their poses a second near, farther and far, lamps by day, things with shadows, lamps at night. */
const tiers: Record<OfficeRenderTier, readonly [number, number, number, number, number, number, number, number]> = {
  quality: [1.25, 12, 30, 18, 8, 4, 16, 7],
  balanced: [1, 20, 24, 15, 6, 3, 10, 7],
  crowd: [0.9, 36, 20, 12, 4, 2, 4, 5],
  massive: [0.78, 48, 18, 10, 2, 2, 2, 4],
};

export function officeRenderBudget({
  residentCount,
  darkMode,
  cameraInteracting,
  reducedMotion,
  hidden,
}: OfficeRenderConditions): OfficeRenderBudget {
  const tier = officeRenderTier(residentCount);
  const [scale, animated, near, mid, far, lights, casters, nightLights] = tiers[tier];
  const intervals = {
    hiddenFrameIntervalMs: OFFICE_HIDDEN_FRAME_INTERVAL_MS,
    backgroundFrameIntervalMs: OFFICE_HIDDEN_FRAME_INTERVAL_MS,
  };
  if (hidden)
    return {
      tier,
      renderPaused: true,
      renderScale: max(LEAST_SCALE, scale * 0.6),
      maxAnimatedResidents: 0,
      nearAnimationFps: 0,
      midAnimationFps: 0,
      farAnimationFps: 0,
      maxRealtimeLocalLights: 0,
      maxRealtimeShadowCasters: 0,
      ...intervals,
    };
  const lively = (value: number) => max(1, round(value * (reducedMotion ? 0.6 : 1)));
  return {
    tier,
    renderPaused: false,
    renderScale: max(LEAST_SCALE, scale * (cameraInteracting ? 0.78 : 1) * (darkMode ? 0.92 : 1)),
    maxAnimatedResidents: lively(animated),
    nearAnimationFps: lively(near),
    midAnimationFps: lively(mid),
    farAnimationFps: lively(far),
    maxRealtimeLocalLights: darkMode ? nightLights : lights,
    maxRealtimeShadowCasters: casters,
    ...intervals,
  };
}

/** Device pixels for each pixel of the page: what the display can show, or for large teams what the budget allows. */
export const officeRenderScale = (
  { tier, renderScale }: OfficeRenderBudget,
  agentCount: number,
  darkMode: boolean,
  displayPixelRatio: number,
): number =>
  tier === "quality" || tier === "balanced"
    ? officeRenderQuality(agentCount, darkMode, displayPixelRatio)
    : renderScale;

/** The same by the number of agents alone. A small team gets what the display can show. */
export function officeRenderQuality(agentCount: number, darkMode = false, displayPixelRatio = 1): number {
  const within = (least: number, most: number) => min(most, max(least, displayPixelRatio));
  if (agentCount >= 50) return darkMode ? 0.7 : 0.85;
  if (agentCount >= 30) return darkMode ? 0.8 : 1;
  if (agentCount >= 15) return darkMode ? within(1, 1.15) : within(1.15, 1.35);
  return darkMode ? within(1, 1.5) : within(1, 2);
}
