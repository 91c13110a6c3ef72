/**
 * What a sign-out does, in this order. Features rank above the session and fill their own steps; a step that nobody
 * has filled does nothing.
 */
export const SIGN_OUT_STEPS = {
  memory: ["finishRecording", "sealPortableMemory"],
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
    "deleteCopiedPins",
    "clearFirmwareUpgrade",
    "clearSettingsSections",
    "deleteGuides",
  ],
  window: ["showSignedOut", "reload"],
} as const;

export type SignOutPhase = keyof typeof SIGN_OUT_STEPS;
export type SignOutStep = (typeof SIGN_OUT_STEPS)[SignOutPhase][number];
type Work = () => unknown;

/** The last one owns the step now. */
const filled = new Map<SignOutStep, readonly Work[]>();

export const signOutSteps = {
  /**
   * A step has one owner at a time; with the result the one before is its owner again. A promise that the work returns
   * is waited for by those who wait for the sign-out.
   */
  fill(step: SignOutStep, work: Work): () => void {
    const owners = () => filled.get(step) ?? [];
    filled.set(step, [...owners(), work]);
    return () =>
      void filled.set(
        step,
        owners().filter((one) => one !== work),
      );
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
    await filled.get(step)?.at(-1)?.();
  } catch (error) {
    console.error(`[auth] the sign-out step "${step}" failed:`, error);
  }
}
