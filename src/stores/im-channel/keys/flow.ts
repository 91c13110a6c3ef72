import { t } from "#src/i18n/imChannel.ts";
import { describeChannelError, isOutcomeUnknown } from "#src/services/im-channel/failures.ts";
import { LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import type { ChannelOnboardingStart } from "#src/utils/im-channel/onboarding.ts";
import {
  keyFailureOf,
  type KeyFlowStep,
  keysOf,
  normalizePairingCode,
  type TypedKeys,
} from "#src/utils/im-channel/keys/platform-keys.ts";
import { deviceKindOf, type PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import { imServiceDisplayName } from "#src/utils/im-channel/presentation.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import { pause } from "#src/utils/pause.ts";
import { currentIMLists, imDeviceKey, loadIMChannels } from "../channels.ts";
import { abandonOnboarding } from "../scan/leftovers.ts";
import { requireNoneFromChat, SetupSteps, Told } from "../steps.ts";
import { markForChat } from "./lost-marks.ts";
import { type HeldPlace, holdPlace, leavePlace } from "./chat-place.ts";

export type KeyFlowTarget = {
  platform: PlatformConfig;
  agentId: string;
  agentName: string;
  /** The channel that gets new keys; without it a new one is made. */
  channel?: IMChannel | undefined;
  /** The chat in which it is made, and to which it belongs. */
  conversationId?: string | undefined;
};

export type KeyFlowView = {
  step: KeyFlowStep;
  isBusy: boolean;
  failure?: string | undefined;
  channel?: IMChannel | undefined;
  /** Discord's page, on which the bot is let into a server. */
  oauthUrl?: string | undefined;
};

const POLLS = 40;
const PROBE_MS = 5000;
const CODE_REFUSED = 95002;

type Client = LocalServerClient;

/**
 * Connects a bot of the user's own, step by step. It lives longer than the place that shows it. Keys come as an argument,
 * leave with one request and are kept nowhere.
 */
export class KeyFlow extends SetupSteps<KeyFlowView> {
  readonly target: KeyFlowTarget;
  readonly #device = imDeviceKey();
  #session: { client: Client; start: ChannelOnboardingStart } | undefined;
  #place: HeldPlace | undefined;

  constructor(target: KeyFlowTarget) {
    super({ step: "credential", isBusy: false });
    this.target = target;
    const { channel } = target;
    // Whose keys work and whose owner isn't known yet goes on where it ended.
    if (channel && channel.status !== "error" && this.#wantsOwner(channel)) this.show({ step: "pair", channel });
  }

  get #kind(): string {
    return deviceKindOf(this.target.platform);
  }
  get #service(): string {
    return imServiceDisplayName(this.target.platform);
  }

  /** Gives the typed keys to the device. */
  submit = (keys: TypedKeys): Promise<void> =>
    this.run(
      async (client, isOver) => {
        const expected = await this.#expected(client);
        if (isOver()) return;
        if (this.target.conversationId) {
          this.#place = await holdPlace(client, {
            agentId: this.target.agentId,
            kind: this.#kind,
            conversationId: this.target.conversationId,
          });
          if (isOver()) return this.#giveBack();
        }
        if (keysOf(this.target.platform.id)?.way === "checked") await this.#check(client, keys, expected, isOver);
        else await this.#save(client, keys, expected, isOver);
      },
      (error) => this.#keyFailure(error),
    );

  /** What the device's lists say right before keys are given to it. */
  async #expected(client: Client): Promise<Record<string, unknown>> {
    const { platform, agentId, channel, conversationId } = this.target;
    if (conversationId) {
      const made = await this.#chatChannel(client);
      if (made) throw new Told(t("imChannel:error.validationStale"));
      return { expected_absent: true };
    }
    await loadIMChannels(true);
    const lists = currentIMLists(agentId);
    if (channel) {
      const now = lists?.connected.find((row) => row.channel?.id === channel.id)?.channel;
      if (!now) throw new Told(t("imChannel:error.channelNotFound"));
      return { channel_id: now.id, expected_revision: now.revision };
    }
    const decision = lists && decideSetup(lists, platform, true);
    if (decision?.kind === "begin") {
      await requireNoneFromChat(client, agentId, this.#kind);
      return { expected_absent: true };
    }
    throw new Told(decision?.kind === "refused" ? decision.reason : t("imChannel:error.validationStale"));
  }

  async #save(client: Client, keys: TypedKeys, expected: Record<string, unknown>, isOver: () => boolean) {
    const { agentId, agentName, platform } = this.target;
    const request = { agent_id: agentId, name: agentName, ...keys, ...expected };
    const saved = await (platform.id === "wecom"
      ? client.upsertWecomChannel(request)
      : client.upsertDingtalkChannel(request));
    if (isOver()) return;
    if (saved.status === "error") throw new Told(t("imChannel:keys.failure.unknown", { platform: this.#service }));
    await this.#test(client, saved, isOver);
  }

  /** The device asks the messenger, which may take a while. */
  async #check(client: Client, keys: TypedKeys, expected: Record<string, unknown>, isOver: () => boolean) {
    const { agentId } = this.target;
    const reservation = this.#place && { reservation_id: this.#place.reservationId };
    const start = await client.startChannelOnboarding(this.#kind, {
      agent_id: agentId,
      ...keys,
      ...expected,
      ...reservation,
    });
    this.#session = { client, start };
    if (isOver()) return this.#giveBack();
    await this.#follow(isOver);
  }

  async #follow(isOver: () => boolean): Promise<void> {
    const session = this.#session;
    if (!session) return;
    const { client, start } = session;
    for (let left = POLLS; left > 0; left--) {
      const told = await client.pollChannelOnboarding(this.#kind, start.session_id);
      if (isOver()) return;
      if (told.status === "success" && told.channel) {
        this.#session = undefined;
        await this.#mark(client, told.channel);
        return this.#test(client, told.channel, isOver);
      }
      if (told.oauth_url && this.view.getState().step === "credential")
        return this.show({ step: "authorize", oauthUrl: told.oauth_url });
      if (told.status !== "pending") {
        await this.#giveBack();
        throw new Told(this.#sentenceFor(told.status === "expired" ? "expired" : told.error_code));
      }
      await pause(start.interval * 1000);
    }
    await this.#giveBack();
    throw new Told(t("imChannel:keys.failure.timeout", { platform: this.#service }));
  }

  /** The bot is in a server, as the user says. */
  authorized = (): Promise<void> =>
    this.run(
      (_, isOver) => this.#follow(isOver),
      (error) => this.#keyFailure(error),
    );

  /** On devices that held no place, the channel is given to its chat now. */
  async #mark(client: Client, channel: IMChannel): Promise<void> {
    if (!this.target.conversationId || this.#place) {
      this.#place = undefined;
      return;
    }
    await markForChat(client, {
      deviceSn: client.deviceSn,
      conversationId: this.target.conversationId,
      agentId: this.target.agentId,
      kind: this.#kind,
      channelId: channel.id,
      revision: channel.config_generation ?? 0,
      appId: channel.app_id,
    });
  }

  async #test(client: Client, channel: IMChannel, isOver: () => boolean): Promise<void> {
    this.view.setState({ step: "test", channel, isBusy: true, oauthUrl: undefined }, true);
    const told = await client.testChannel(channel.id);
    if (isOver()) return;
    if (told.ok === false) throw new Told(t("imChannel:keys.testFailed", { platform: this.#service }));
    const ready = channel.enabled ? channel : await client.toggleChannel(channel.id, true);
    if (isOver()) return;
    if (this.#wantsOwner(ready)) return this.#pair(client, ready, isOver);
    this.#done(ready);
  }

  testAgain = (): Promise<void> =>
    this.run(
      async (client, isOver) => {
        const { channel } = this.view.getState();
        if (channel) await this.#test(client, channel, isOver);
      },
      (error) => describeChannelError(error, t("imChannel:error.testFailed")),
    );

  #wantsOwner = ({ paired_owner, owner_pairing_required: isRequired }: IMChannel): boolean =>
    this.target.platform.pairing === "code" && !paired_owner && isRequired !== false;

  async #pair(client: Client, channel: IMChannel, isOver: () => boolean): Promise<void> {
    this.view.setState({ step: "pair", channel, isBusy: true }, true);
    await client.startChannelPairing(channel.id);
    if (!isOver()) void this.#probeOwner(channel.id, isOver);
  }

  pairAgain = (): Promise<void> =>
    this.run(
      async (client, isOver) => {
        const { channel } = this.view.getState();
        if (channel) await this.#pair(client, channel, isOver);
      },
      (error) => describeChannelError(error, t("imChannel:keys.pairingNotStarted")),
    );

  /** Some devices know their owner by the first message, without a code. */
  async #probeOwner(id: number, isOver: () => boolean): Promise<void> {
    if (this.#kind !== "wecom") return;
    const isWaiting = () => !isOver() && this.view.getState().step === "pair";
    while (isWaiting()) {
      const rows = document.hidden
        ? []
        : await getCurrentLocalServerClient()
            ?.listChannels(this.target.agentId)
            .catch(() => []);
      const row = rows?.find((one) => one.id === id);
      if (row?.paired_owner && isWaiting()) return this.#done(row);
      await pause(PROBE_MS);
    }
  }

  confirm = (typed: string): Promise<void> =>
    this.run(
      async (client, isOver) => {
        const { channel } = this.view.getState();
        const code = normalizePairingCode(typed);
        if (!channel || !code) throw new Told(t("imChannel:keys.enterCode"));
        const told = await client.confirmChannelPairing(channel.id, { code });
        if (isOver()) return;
        if (!told.paired_owner) throw new Told(t("imChannel:keys.codeRefused"));
        this.#done(told.channel ?? channel);
      },
      (error) => {
        const isRefused = error instanceof LocalServerError && error.code === CODE_REFUSED;
        return isRefused
          ? t("imChannel:keys.codeRefused")
          : describeChannelError(error, t("imChannel:keys.codeFailed"));
      },
    );

  #done(channel: IMChannel): void {
    this.show({ step: "complete", channel });
    if (!this.target.conversationId) loadIMChannels(true).catch(() => {});
  }

  #chatChannel = (client: Client): Promise<IMChannel | undefined> =>
    client.getChatCreatedChannel(this.target.agentId, this.#kind).catch((error: unknown) => {
      if (error instanceof LocalServerError && [95001, 404].includes(Number(error.code))) return undefined;
      throw error;
    });

  #sentenceFor(code: unknown): string {
    if (code === "expired") return t("imChannel:keys.failure.timeout", { platform: this.#service });
    return t(`imChannel:keys.failure.${keyFailureOf(code)}`, { platform: this.#service });
  }

  #keyFailure(error: unknown): string {
    if (isOutcomeUnknown(error)) return t("imChannel:keys.unclear");
    if (error instanceof LocalServerError && keyFailureOf(error.errorCode) !== "unknown")
      return this.#sentenceFor(error.errorCode);
    return describeChannelError(error, t("imChannel:keys.notSaved"));
  }

  async #giveBack(): Promise<void> {
    const [session, place] = [this.#session, this.#place];
    this.#session = undefined;
    this.#place = undefined;
    if (session) await abandonOnboarding(session.client, this.#device ?? "", this.#kind, session.start);
    if (place) await leavePlace(place);
  }

  /** Whoever leaves is let go at once; the device is told beside that. */
  leave = (): void => {
    this.end();
    void this.#giveBack();
  };
}
