import { t } from "#src/i18n/imChannel.ts";
import { describeChannelError, withReference } from "#src/services/im-channel/failures.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { LocalServerError, type LocalServerClient, LocalTransportError } from "#src/services/local-server/index.ts";
import { trackChatJourneyEvent } from "#src/services/tracking/index.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import type { ChannelOnboardingPoll, ChannelOnboardingStart } from "#src/utils/im-channel/onboarding.ts";
import { keyFailureOf, messengerCodeOf } from "#src/utils/im-channel/keys/key-failures.ts";
import {
  type KeyFlowStep,
  keysOf,
  needsOwnerCode,
  normalizePairingCode,
  type TypedKeys,
} from "#src/utils/im-channel/keys/platform-keys.ts";
import { deviceKindOf, type PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import { imServiceDisplayName } from "#src/utils/im-channel/presentation.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import { statusReasonText } from "#src/utils/im-channel/status-reason.ts";
import { pause } from "#src/utils/pause.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { currentIMClient, currentIMLists, imDeviceKey, loadIMChannels } from "../channels.ts";
import { abandonOnboarding } from "../scan/leftovers.ts";
import { requireNoneFromChat, SetupSteps, Told } from "../steps.ts";
import { Watch } from "../watch.ts";
import { markForChat } from "./lost-marks.ts";
import { type HeldPlace, holdPlace, leavePlace } from "./chat-place.ts";

export type KeyFlowTarget = {
  platform: PlatformConfig;
  agentId: string;
  agentName: string;
  /** The channel that gets new keys; without it a new one is made. */
  channel?: IMChannel | undefined;
  /** What a scan has made before, and what doesn't work. The keys are for that, as an agent has no room for a second. */
  made?: IMChannel | undefined;
  /** The chat in which it is made, and to which it belongs. */
  conversationId?: string | undefined;
};

export type KeyFlowView = {
  step: KeyFlowStep;
  isBusy: boolean;
  failure?: string | undefined;
  /** What stands in the form. Every further step begins without it. */
  typed?: TypedKeys | undefined;
  channel?: IMChannel | undefined;
  /** Discord's page, on which the bot is let into a server. */
  oauthUrl?: string | undefined;
};

const POLLS = 40;
/** So often the device is asked after "It is in" before the user hears that it isn't. */
const POLLS_AT_DISCORD = 10;
const PROBE_MS = 5000;
const CODE_REFUSED = 95002;
const CHANNEL_NOT_FOUND = 95001;
const PAIRED_ALREADY = 95037;
const ENDED: readonly unknown[] = ["denied", "expired", "error"];
const DROPPED: ChannelOnboardingPoll = { status: "expired" };

/** The bot may have got to know its owner on another computer meanwhile. */
function orPairedAlready(error: unknown): { paired_owner: true; channel?: undefined } {
  if (error instanceof LocalServerError && error.code === PAIRED_ALREADY) return { paired_owner: true };
  throw error;
}

type Client = LocalServerClient;

/**
 * Connects a bot of the user's own, step by step. It lives longer than the place that shows it. Keys are here only while
 * they are typed, leave with one request and are kept nowhere.
 */
export class KeyFlow extends SetupSteps<KeyFlowView> {
  readonly target: KeyFlowTarget;
  readonly #device = imDeviceKey();
  /** The channel that all of this is about, once there is one. Other keys go to it, never to a second one. */
  #own: IMChannel | undefined;
  /** Keys have left, and nobody has said what became of them. */
  #mayBeSaved = false;
  #session: { client: Client; start: ChannelOnboardingStart } | undefined;
  #place: HeldPlace | undefined;
  /** WeCom's bots know their owner by the first message, without a code. */
  readonly #watch = new Watch({
    look: () => this.#findOwner(),
    next: () =>
      this.#kind === "wecom" && this.view.getState().step === "pair" && this.isCurrent() ? PROBE_MS : undefined,
  });

  constructor(target: KeyFlowTarget) {
    super({ step: "credential", isBusy: false, channel: target.channel });
    this.target = target;
    this.#own = target.channel ?? target.made;
    if (target.channel && needsOwnerCode(target.platform, target.channel))
      this.show({ step: "pair", channel: target.channel });
  }

  /** Begins it for whoever shows it. A bot gives its code only after it was asked to. */
  enter = (): (() => void) => {
    this.#watch.begin();
    if (this.view.getState().step === "pair") void this.pairAgain();
    return this.leave;
  };

  get #kind(): string {
    return deviceKindOf(this.target.platform);
  }
  get #service(): string {
    return imServiceDisplayName(this.target.platform);
  }

  type = (typed: TypedKeys): void => this.view.setState({ typed });

  /** Gives the typed keys to the device. */
  submit = (keys: TypedKeys): Promise<void> =>
    this.run(async (client, isOver) => {
      // An earlier try may still wait at the messenger, and two could make two channels.
      await this.#giveBack();
      const expected = await this.#expected(client);
      if (isOver()) return;
      const { agentId, conversationId, platform } = this.target;
      if (conversationId && !this.#own) {
        this.#place = await holdPlace(client, { agentId, kind: this.#kind, conversationId });
        if (isOver()) return this.#giveBack();
      }
      if (keysOf(platform.id)?.way === "checked") await this.#check(client, keys, expected, isOver);
      else await this.#save(client, keys, expected, isOver);
    }, this.#explain);

  /** What the device's lists say right before keys are given to it. */
  async #expected(client: Client): Promise<Record<string, unknown>> {
    const { platform, agentId, channel, conversationId } = this.target;
    const renewing = ({ id, revision, updated_at: updatedAt }: IMChannel) => ({
      channel_id: id,
      expected_revision: revision,
      expected_updated_at: updatedAt,
    });
    if (conversationId) {
      const made = await client.getChatCreatedChannel(agentId, this.#kind);
      if (made && made.id !== this.#own?.id && !this.#mayBeSaved) throw new Told(t("imChannel:error.validationStale"));
      this.#own = made ?? this.#own;
      return this.#own ? renewing(this.#own) : { expected_absent: true };
    }
    await loadIMChannels(true);
    const lists = currentIMLists(agentId);
    if (this.#own) {
      const { id } = this.#own;
      const now = lists?.connected.find((row) => row.channel?.id === id)?.channel;
      if (now) return renewing(now);
      if (channel || !lists) throw new Told(t("imChannel:error.channelNotFound"));
      this.#own = undefined;
    }
    const decision = lists && decideSetup(lists, platform, true);
    if (decision?.kind === "begin") {
      await requireNoneFromChat(client, agentId, this.#kind);
      return { expected_absent: true };
    }
    if (decision?.kind === "open" && this.#mayBeSaved && decision.row.channel) {
      this.#own = decision.row.channel;
      return renewing(this.#own);
    }
    throw new Told(decision?.kind === "refused" ? decision.reason : t("imChannel:error.validationStale"));
  }

  async #save(client: Client, keys: TypedKeys, expected: Record<string, unknown>, isOver: () => boolean) {
    const { agentId, agentName, platform } = this.target;
    const request = { agent_id: agentId, name: agentName, ...keys, ...expected };
    const saved = await (platform.id === "wecom"
      ? client.upsertWecomChannel({ ...request, default_user_id: tokenStorage.getUserId() })
      : client.upsertDingtalkChannel(request));
    const isNew = !this.#own;
    this.#own = saved;
    if (isOver()) return;
    const isStopped = saved.status === "error" || (isNew && saved.enabled === false);
    if (platform.id === "dingtalk" && isStopped) {
      this.view.setState({ channel: saved });
      const reason = statusReasonText(saved.status_reason_key);
      throw new Told(reason ?? t("imChannel:keys.failure.unknown", { platform: this.#service }));
    }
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
    await this.#follow(isOver, POLLS);
  }

  async #follow(isOver: () => boolean, polls: number): Promise<void> {
    const session = this.#session;
    if (!session) throw this.#anew(t("imChannel:keys.ranOut"));
    const { client, start } = session;
    for (let left = polls; left > 0; left--) {
      const told = await client.pollChannelOnboarding(this.#kind, start.session_id).catch((error: unknown) => {
        // A question that got lost is asked again.
        if (error instanceof LocalTransportError || isUnclear(error)) return undefined;
        // A device that has started anew knows nothing of it.
        if (error instanceof LocalServerError && error.code === CHANNEL_NOT_FOUND) return DROPPED;
        throw error;
      });
      // By now another try may have begun, which isn't this one's to give back.
      if (isOver()) return session === this.#session ? this.#giveBack() : undefined;
      if (told?.status === "success" && told.channel) {
        this.#session = undefined;
        await this.#mark(client, told.channel);
        this.#own = told.channel;
        return this.#test(client, told.channel, isOver);
      }
      if (told?.oauth_url && this.view.getState().step === "credential")
        return this.show({ step: "authorize", oauthUrl: told.oauth_url, channel: this.#own });
      if (ENDED.includes(told?.status)) {
        await this.#giveBack();
        throw this.#anew(this.#whyNot(told));
      }
      await pause(start.interval * 1000);
    }
    // Whoever is still on the way at Discord goes on with the same key.
    if (this.view.getState().step === "authorize") throw new Told(t("imChannel:keys.notInYet"));
    await this.#giveBack();
    throw new Told(t("imChannel:keys.failure.timeout", { platform: this.#service }));
  }

  /** From here on only a key helps, and none is kept. */
  #anew(sentence: string): Told {
    this.view.setState({ step: "credential", oauthUrl: undefined });
    return new Told(sentence);
  }

  /** The bot is in a server, as the user says. */
  authorized = (): Promise<void> => this.run((_, isOver) => this.#follow(isOver, POLLS_AT_DISCORD), this.#explain);

  /** Back to the keys, from wherever they turned out not to help. */
  changeKeys = (): void => {
    this.end();
    void this.#giveBack();
    this.show({ step: "credential", channel: this.#own });
  };

  /** On devices that held no place, the channel is given to its chat now. */
  async #mark(client: Client, channel: IMChannel): Promise<void> {
    const isMarked = !this.target.conversationId || this.#place || this.#own;
    this.#place = undefined;
    if (isMarked || !this.target.conversationId) return;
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
    this.view.setState({ step: "test", channel, isBusy: true }, true);
    const told = await client.testChannel(channel.id);
    if (isOver()) return;
    if (told.ok === false) throw new Told(t("imChannel:keys.testFailed", { platform: this.#service }));
    const ready = channel.enabled ? channel : await client.toggleChannel(channel.id, true);
    if (isOver()) return;
    if (needsOwnerCode(this.target.platform, ready)) return this.#pair(client, ready);
    this.#done(ready);
  }

  testAgain = (): Promise<void> =>
    this.run(async (client, isOver) => {
      const { channel } = this.view.getState();
      if (channel) await this.#test(client, channel, isOver);
    }, this.#explain);

  async #pair(client: Client, channel: IMChannel): Promise<void> {
    this.view.setState({ step: "pair", channel, isBusy: true }, true);
    if (this.#kind === "wecom") void this.#watch.now();
    const isOver = this.standing();
    const told = await client.startChannelPairing(channel.id).catch(orPairedAlready);
    if (told["paired_owner"] === true && !isOver()) this.#done({ ...channel, paired_owner: true });
  }

  pairAgain = (): Promise<void> =>
    this.run(async (client) => {
      const { channel } = this.view.getState();
      if (channel) await this.#pair(client, channel);
    }, this.#explain);

  async #findOwner(): Promise<void> {
    const { channel } = this.view.getState();
    const isOver = this.standing();
    const rows = await currentIMClient()?.listChannels(this.target.agentId);
    const row = rows?.find(({ id }) => id === channel?.id);
    if (row?.paired_owner && !isOver() && this.view.getState().step === "pair") this.#done(row);
  }

  confirm = (typed: string): Promise<void> =>
    this.run(
      async (client, isOver) => {
        const { channel } = this.view.getState();
        const code = normalizePairingCode(typed);
        if (!channel || !code) throw new Told(t("imChannel:keys.enterCode"));
        const told = await client.confirmChannelPairing(channel.id, { code }).catch(orPairedAlready);
        if (isOver()) return;
        if (!told.paired_owner) throw new Told(t("imChannel:keys.codeRefused"));
        const paired = told.channel ?? { ...channel, paired_owner: true };
        const ready = paired.enabled ? paired : await client.toggleChannel(channel.id, true);
        if (!isOver()) this.#done(ready);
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
    if (this.target.conversationId) trackChatJourneyEvent("tolv_chat_imsuccess", { im_type: this.#kind });
    else loadIMChannels(true).catch(() => {});
  }

  /** Why the messenger has ended the try. */
  #whyNot(told: ChannelOnboardingPoll | undefined): string {
    const byCode = this.#sentenceFor(told?.error_code, told?.missing_scopes);
    if (byCode) return byCode;
    const reason = statusReasonText(told?.status_reason_key);
    if (reason) return withReference(reason, told);
    if (told?.status === "expired") return t("imChannel:keys.ranOut");
    return withReference(t("imChannel:keys.failure.unknown", { platform: this.#service }), told);
  }

  #sentenceFor(code: unknown, scopes: readonly string[] = []): string | undefined {
    const failure = keyFailureOf(code);
    if (failure === "unknown") return undefined;
    const known = failure === "scopes" && !scopes.length ? "narrow" : failure;
    return t(`imChannel:keys.failure.${known}`, { platform: this.#service, scopes: scopes.join(", ") });
  }

  /** What went wrong depends on how far it has come: with the keys saved, it isn't about saving them. */
  #explain = (error: unknown): string => {
    const { step } = this.view.getState();
    if (step === "test") return describeChannelError(error, t("imChannel:error.testFailed"));
    if (step === "pair") return describeChannelError(error, t("imChannel:keys.pairingNotStarted"));
    if (isUnclear(error)) {
      this.#mayBeSaved = true;
      return t("imChannel:keys.unclear");
    }
    if (error instanceof LocalServerError && error.code === CHANNEL_NOT_FOUND && !this.target.channel)
      this.#own = undefined;
    return this.#sentenceFor(messengerCodeOf(error)) ?? describeChannelError(error, t("imChannel:keys.notSaved"));
  };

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
    this.view.setState({ typed: undefined });
    this.#watch.end();
    void this.#giveBack();
  };
}
