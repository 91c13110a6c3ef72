import { buildGuideRealtimeInstructions, type GuideContext, SAVE_TOOL } from "#src/services/guide/instructions.ts";
import {
  canUseOnboardingRealtime,
  OnboardingRealtimeVoice,
  type VoiceCallbacks,
  type VoiceCloseReason,
} from "#src/services/guide/realtime-voice.ts";

const MOST_REFUSALS = 3;

type Around = {
  context: () => GuideContext | undefined;
  callbacks: Omit<VoiceCallbacks, "onClosed">;
  /** The line was there, and has ended by itself. */
  onLost: (reason: VoiceCloseReason) => void;
};

/** The line to the cloud's voice: at most one, and what comes over an earlier one is heard by nobody. */
export class VoiceLine {
  readonly #around: Around;
  #client: OnboardingRealtimeVoice | undefined;
  #connecting: Promise<OnboardingRealtimeVoice> | undefined;
  #refusals = 0;
  #instructions = "";

  constructor(around: Around) {
    this.#around = around;
  }

  get isUsable(): boolean {
    return this.#refusals < MOST_REFUSALS && canUseOnboardingRealtime();
  }

  /** Undefined while there is none. */
  get client(): OnboardingRealtimeVoice | undefined {
    return this.#client?.ready ? this.#client : undefined;
  }

  async connect(): Promise<OnboardingRealtimeVoice> {
    if (!this.client) this.#connecting ??= this.#open();
    const client = this.client ?? (await this.#connecting!);
    this.instruct();
    return client;
  }

  /** The talk goes on by typing, too. Whoever speaks next answers what is asked then. */
  instruct(): void {
    const context = this.#around.context();
    const instructions = context && buildGuideRealtimeInstructions(context);
    if (!this.client || !instructions || instructions === this.#instructions) return;
    this.#instructions = instructions;
    this.client.instruct(instructions);
  }

  hangUp(): void {
    const client = this.#client;
    this.#client = undefined;
    this.#connecting = undefined;
    client?.close();
  }

  /** Nothing has come of a line. */
  count(): void {
    this.#refusals++;
    if (this.#refusals === MOST_REFUSALS)
      console.warn("[onboarding-voice] unavailable, falling back to the recorded-voice path", this.#refusals);
  }

  /** The cloud has answered. */
  trust(): void {
    if (this.isUsable) this.#refusals = 0;
  }

  async #open(): Promise<OnboardingRealtimeVoice> {
    const { context, callbacks, onLost } = this.#around;
    const asked = context();
    if (!asked || !this.isUsable) throw new Error("onboarding voice unavailable");
    const client: OnboardingRealtimeVoice = new OnboardingRealtimeVoice({
      ...whenever(() => this.#client === client, callbacks),
      onClosed: (reason) => {
        if (this.#client !== client || !isReady) return;
        this.#client = undefined;
        onLost(reason);
      },
    });
    let isReady = false;
    this.#client = client;
    const begun = performance.now();
    const instructions = buildGuideRealtimeInstructions(asked);
    this.#instructions = instructions;
    try {
      await client.connect(instructions, [SAVE_TOOL]);
    } catch (error) {
      // Whoever has hung up meanwhile was refused nothing.
      if (this.#client === client) {
        this.#client = undefined;
        this.#connecting = undefined;
        this.count();
      }
      throw error;
    }
    isReady = true;
    if (this.#client === client) this.#connecting = undefined;
    console.info("[onboarding-voice] ready", Math.round(performance.now() - begun));
    client.mute();
    return client;
  }
}

/** The same callbacks, which do something only as long as that is true. */
function whenever<Callbacks extends Omit<VoiceCallbacks, "onClosed">>(isTrue: () => boolean, callbacks: Callbacks) {
  return Object.fromEntries(
    Object.entries(callbacks).map(([name, call]) => [
      name,
      (...given: unknown[]) => {
        if (isTrue()) (call as (...given: unknown[]) => void)(...given);
      },
    ]),
  ) as Callbacks;
}
