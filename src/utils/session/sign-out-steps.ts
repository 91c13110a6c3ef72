/**
 * What a sign-out does, in this order. Features rank above the session and fill their own steps; a step that nobody
 * has filled does nothing.
 */
export const SIGN_OUT_STEPS = {
  memory: ["sealPortableMemory"],
  connection: [
    "revokePlannerGrants",
    "raiseSessionGeneration",
    "clearConnectorFreshness",
    "scrubWorkspace",
    "scrubChat",
    "forgetRetractedTurns",
    "dropDrafts",
    "endDeviceSession",
    "clearDeviceTokens",
    "closeDetachedChats",
    "destroyBoundDevices",
  ],
  account: ["clearAuthState"],
  rememberedDevices: [
    "deleteDeviceChoices",
    "forgetLanEndpoints",
    "forgetPeerIds",
    "deleteDeviceLists",
    "clearFirmwareUpgrade",
    "clearSettingsSections",
    "deleteGuides",
  ],
  window: ["showSignedOut", "reload"],
} as const;

export type SignOutPhase = keyof typeof SIGN_OUT_STEPS;
export type SignOutStep = (typeof SIGN_OUT_STEPS)[SignOutPhase][number];
type Work = () => unknown;

const filled = new Map<SignOutStep, Work>();

export const signOutSteps = {
  /**
   * A step has one owner at a time; the result gives it back to the one before. A promise that the work returns is
   * waited for by those who wait for the sign-out.
   */
  fill(step: SignOutStep, work: Work): () => void {
    const before = filled.get(step);
    filled.set(step, work);
    return () => {
      if (filled.get(step) !== work) return;
      if (before) filled.set(step, before);
      else filled.delete(step);
    };
  },

  /**
   * Starts the steps one after the other before it returns. What fails is logged and stops nothing; the promise
   * settles when all work has ended, and never fails.
   */
  async run(...which: (SignOutPhase | SignOutStep)[]): Promise<void> {
    const steps = which.flatMap((name) => (isPhase(name) ? [...SIGN_OUT_STEPS[name]] : [name]));
    await Promise.all(steps.map(runStep));
  },
};

const isPhase = (name: string): name is SignOutPhase => Object.hasOwn(SIGN_OUT_STEPS, name);

async function runStep(step: SignOutStep): Promise<void> {
  try {
    await filled.get(step)?.();
  } catch (error) {
    console.error(`[auth] the sign-out step "${step}" failed:`, error);
  }
}
