import { t } from "#src/i18n/imChannel.ts";
import { GatewayFailure } from "#src/utils/qcap/envelope.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { hostedIMCloudWrite } from "#src/services/im-channel/hosted-cloud.ts";
import {
  CloudForwardAuthError,
  httpStatusOf,
  type HostedWay,
  isMissingRouteError,
  type LocalServerClient,
  LocalTransportError,
} from "#src/services/local-server/index.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import {
  hostedAddress,
  type HostedCapability,
  hostedSession,
  type HostedSession,
  isOver as hasEnded,
  isShortlyAway,
} from "#src/utils/im-channel/hosted/answers.ts";
import type { PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import { platformDisplayName } from "#src/utils/im-channel/presentation.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import { pause } from "#src/utils/pause.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { currentIMClient, currentIMLists, loadIMChannels } from "../channels.ts";
import { requireNoneFromChat, SetupSteps, Told, type Work } from "../steps.ts";
import { Watch } from "../watch.ts";
import { letGoOfAttempts, letGoOfHosted, standingBindings } from "./let-go.ts";
import { clearReceipt, extendReceipt, readReceipt, type Receipt, reserveReceipt, type Slot } from "./receipts.ts";

export type HostedTarget = {
  platform: PlatformConfig;
  agentId: string;
  agentName: string;
  way: HostedWay;
  /** The binding whose place this one takes. It answers until then. */
  replaces?: string | undefined;
};

/** What the user says about a bot that the cloud makes. The key leaves with one request and is kept nowhere. */
export type ManagedInput = { botName: string; configToken?: string | undefined };

export type HostedView = {
  step:
    | "checking"
    /** The makers' own bot can't be used now. */
    | "unavailable"
    /** Asks what the user's own bot needs. */
    | "form"
    /** The messenger's page waits for the user. */
    | "waiting"
    /** Slack wants one more key for the new application. */
    | "appToken"
    /** It has ended without a channel. */
    | "over"
    | "connected";
  isBusy: boolean;
  failure?: string | undefined;
  address?: string | undefined;
  pairCode?: string | undefined;
  channel?: IMChannel | undefined;
  /** The cloud also makes bots for the user. */
  offersOwn?: boolean | undefined;
};

const LOOK_MS = 2000;
/** So long after the user has done something, or has come back, the page looks by itself. */
const LOOKS_FOR_MS = 60_000;
const MOST_RENEWALS = 3;
const AWAY_PAUSES = [500, 1500];

/**
 * Connects an agent through a bot that the cloud holds. Cloud, device and page have to agree on it, and each can vanish in
 * between: so every step can be done again, and a receipt says how far it has come.
 */
export class HostedSetup extends SetupSteps<HostedView> {
  readonly target: HostedTarget;
  readonly #slot: Slot;
  #bindingId: string | undefined;
  #offersOwn = false;
  /** Something stands at the cloud that has to go first. */
  #isBlocked = false;
  #renewals = 0;
  #looksUntil = 0;
  #endsAt: number | undefined;
  /** Tells the agent from an earlier one of its name. */
  #incarnation: string | undefined;
  readonly #watch = new Watch({
    look: () => this.#look(),
    next: () => this.#next(),
    onBack: () => void (this.#looksUntil = Date.now() + LOOKS_FOR_MS),
  });
  /** Raised by whatever the user does. */
  #revision = 0;

  constructor(target: HostedTarget) {
    super({ step: "checking", isBusy: false });
    this.target = target;
    const { agentId, platform, way } = target;
    this.#slot = { account: tokenStorage.getUserSub() ?? "", deviceSn: "", agentId, kind: platform.id, way };
  }

  /** Whoever shows it begins it; what is under way at the messenger goes on when it is left. */
  enter = (): (() => void) => {
    this.#watch.begin();
    void this.open();
    return this.#leave;
  };

  #leave = (): void => {
    this.end();
    this.#watch.end();
  };

  /** Begins, or goes on with what an earlier window has left. */
  open = (input?: ManagedInput): Promise<void> => {
    this.#renewals = 0;
    return this.#act(async (client, isOver) => {
      if (this.#isBlocked) await this.#callOff(client, this.#receipt(client));
      if (!isOver()) await this.#advance(client, isOver, input);
    });
  };

  /** The next step after an end or a failure, whichever it was. */
  again = (): Promise<void> =>
    this.#act(async (client, isOver) => {
      this.#renewals = 0;
      const receipt = this.#receipt(client);
      if (this.#isBlocked || receipt === "damaged" || this.view.getState().step === "over") {
        await this.#callOff(client, receipt);
        if (isOver()) return;
      }
      await this.#advance(client, isOver);
    });

  /** True when no attempt is left anywhere. */
  cancel = async (): Promise<boolean> => {
    let isDone = false;
    await this.#act(async (client) => {
      await this.#callOff(client, this.#receipt(client));
      isDone = true;
    });
    return isDone;
  };

  /** The user goes to the messenger's page now. */
  touch = (): void => {
    this.#looksUntil = Date.now() + LOOKS_FOR_MS;
    this.#watch.plan();
  };

  giveAppToken = (token: string): Promise<void> =>
    this.#act(async (client, isOver) => {
      if (!token.trim().startsWith("xapp-")) throw new Told(t("imChannel:hosted.slackAppTokenFormat"));
      const { agentId } = this.target;
      await client.submitSlackManagedAppToken({
        binding_id: this.#bindingId ?? "",
        agent_id: agentId,
        app_token: token.trim(),
      });
      if (!isOver()) await this.#read(client, isOver);
    });

  #act = async (work: Work): Promise<void> => {
    this.#revision++;
    this.#looksUntil = Date.now() + LOOKS_FOR_MS;
    await this.run(work, (error) => this.#explain(error));
    this.#watch.plan();
  };

  #receipt(client: LocalServerClient): Receipt | "damaged" | undefined {
    this.#slot.deviceSn = client.deviceSn;
    return readReceipt(this.#slot);
  }

  async #advance(client: LocalServerClient, isOver: () => boolean, input?: ManagedInput): Promise<void> {
    const { way } = this.target;
    let known = this.#receipt(client);
    if (known === "damaged") throw new Told(t("imChannel:hosted.damaged"));
    // Who closed the window before the answer came has left the receipt of the very bot that goes now.
    if (known?.bindingId !== undefined && known.bindingId === this.target.replaces) {
      await clearReceipt(this.#slot, known);
      known = undefined;
    }
    if (way === "official") {
      if (!(await this.#isAvailable(client, isOver))) return;
      this.#incarnation = await client.getAgentIncarnation(this.target.agentId);
      if (isOver()) return;
    }
    if (way === "managed" && !known?.bindingId && !input) {
      // Nobody has heard what became of it, and without the user's keys it can't be asked for again.
      if (known) await this.#callOff(client, known);
      if (!isOver()) this.show({ step: "form", offersOwn: true });
      return;
    }
    if (!known?.bindingId) {
      await this.#requirePlace(client);
      if (isOver()) return;
      const reserved = await reserveReceipt(this.#slot);
      if (reserved === "damaged") throw new Told(t("imChannel:hosted.damaged"));
      known = await this.#create(client, reserved, input);
      if (!known || isOver()) return;
    }
    this.#bindingId = known.bindingId;
    if (way === "official" && !known.isHandedOver) {
      const { agentId, agentName, platform } = this.target;
      await client.handOffDirectCreate(platform.id, {
        agent_id: agentId,
        agent_name: agentName,
        client_request_id: known.requestId,
        binding_id: known.bindingId ?? "",
        ...this.#marks(),
      });
      await extendReceipt(this.#slot, known, { isHandedOver: true });
    }
    if (!isOver()) await this.#read(client, isOver);
  }

  async #isAvailable(client: LocalServerClient, isOver: () => boolean): Promise<boolean> {
    let told: HostedCapability | undefined;
    for (const wait of [...AWAY_PAUSES, undefined]) {
      told = await client.getHostedCapability(this.target.platform.id, this.target.agentId).catch((error: unknown) => {
        // An older device has only bots of the user's own.
        if ([404, 405].includes(httpStatusOf(error) ?? 0))
          return { available: false, managed_available: false, telegram_rebind_v1: false };
        throw error;
      });
      if (isOver()) return false;
      if (told.available || !isShortlyAway(told) || wait === undefined) break;
      await pause(wait);
    }
    this.#offersOwn = told?.managed_available ?? false;
    if (told?.available && this.target.replaces && !told.telegram_rebind_v1) {
      this.show({ step: "unavailable", failure: t("imChannel:capability.hostedUseReplace") });
      return false;
    }
    if (told?.available) return true;
    const platform = platformDisplayName(this.target.platform);
    const failure = t(`imChannel:hosted.${told && isShortlyAway(told) ? "relayUnavailable" : "notOffered"}`, {
      platform,
    });
    this.show({ step: "unavailable", failure, offersOwn: this.#offersOwn });
    return false;
  }

  /** Another window, or another way, may have connected the agent meanwhile. */
  async #requirePlace(client: LocalServerClient): Promise<void> {
    const { platform, agentId, replaces } = this.target;
    await loadIMChannels(true);
    const lists = currentIMLists(agentId);
    if (replaces && lists?.connected.some(({ channel }) => channel?.hosted_binding_id === replaces)) return;
    const decision = lists && decideSetup(lists, platform, true);
    if (decision?.kind === "begin") return requireNoneFromChat(client, agentId, platform.id);
    throw new Told(decision?.kind === "refused" ? decision.reason : t("imChannel:error.validationStale"));
  }

  async #create(client: LocalServerClient, receipt: Receipt, input?: ManagedInput): Promise<Receipt | undefined> {
    const { agentId, agentName, platform, way } = this.target;
    const request = { agent_id: agentId, agent_name: agentName, client_request_id: receipt.requestId };
    try {
      if (way === "official") {
        const official = { ...request, ...this.#marks() };
        const suffix = platform.id === "slack" ? "/slack/shared" : `/official/${platform.id}`;
        const told = this.#session(client, await hostedIMCloudWrite(client.deviceSn, suffix, official));
        return await extendReceipt(this.#slot, receipt, { bindingId: told.bindingId });
      }
      const made = await client.startManagedBinding(platform.id, {
        ...request,
        bot_name: input?.botName.trim() || agentName,
        ...(input?.configToken && { config_refresh_token: input.configToken.trim() }),
      });
      const address = hostedAddress(platform.id, made.authorize_url ?? made.manager_deeplink);
      const reopen = {
        ...(address && { address }),
        ...(made.pair_code && { pairCode: made.pair_code }),
        until: Date.parse(made.expires_at ?? "") || Date.now() + 600_000,
      };
      return await extendReceipt(this.#slot, receipt, { bindingId: made.binding_id, reopen });
    } catch (error) {
      this.#isBlocked = statusOf(error) === 409;
      // Refused outright, it has made nothing.
      if (isRefusal(error)) await clearReceipt(this.#slot, receipt);
      throw error;
    }
  }

  /** For which agent it is, and whether that has a bot already. */
  #marks() {
    return {
      ...(this.#incarnation && { agent_incarnation: this.#incarnation }),
      ...(this.target.replaces && { telegram_rebind_v1: true as const }),
    };
  }

  #session(client: LocalServerClient, answer: unknown): HostedSession {
    const { platform, agentId } = this.target;
    const expected = { kind: platform.id, agentId, deviceSn: client.deviceSn, bindingId: this.#bindingId };
    const told = hostedSession(answer, expected);
    if (!told) throw new Told(t("imChannel:hosted.protocolMismatch"));
    return told;
  }

  /** How it stands, as the device tells. */
  async #read(client: LocalServerClient, isOver: () => boolean): Promise<void> {
    const { platform, agentId, way } = this.target;
    const receipt = this.#receipt(client);
    // Another window has finished it, or called it off.
    if (typeof receipt !== "object" || receipt.bindingId !== this.#bindingId)
      return (await this.#isConnected(isOver)) || isOver() ? undefined : this.#finish("calledOff");
    const bindingId = receipt.bindingId ?? "";
    const session = this.#session(client, await client.getHostedStatus(platform.id, way, agentId, bindingId));
    if (isOver()) return;
    this.#endsAt = session.expiresAt;
    if (session.status === "connected" && (await this.#isConnected(isOver))) return clearReceipt(this.#slot, receipt);
    if (isOver()) return;
    if (hasEnded(session)) return this.#onEnd(client, isOver, receipt, session);
    const step = session.status === "app_token_required" ? "appToken" : "waiting";
    const { address = receipt.reopen?.address } = session;
    this.view.setState({ step, address, pairCode: receipt.reopen?.pairCode, offersOwn: this.#offersOwn });
  }

  /** Only the device's list proves that the agent answers there. */
  async #isConnected(isOver: () => boolean): Promise<boolean> {
    await loadIMChannels(true);
    const channel = currentIMLists(this.target.agentId)?.connected.find(
      (row) => row.channel?.hosted_binding_id === this.#bindingId && this.#bindingId !== undefined,
    )?.channel;
    if (channel && !isOver()) this.show({ step: "connected", channel });
    return channel !== undefined;
  }

  async #onEnd(client: LocalServerClient, isOver: () => boolean, receipt: Receipt, session: HostedSession) {
    const mayRenew = this.target.way === "official" && this.target.platform.id === "telegram" && !document.hidden;
    if (session.status === "expired" && mayRenew && this.#renewals < MOST_RENEWALS) {
      this.#renewals++;
      const renew: Work = async (now, isLeft) => {
        await this.#callOff(now, receipt);
        if (!isLeft()) await this.#advance(now, isLeft);
      };
      return this.view.getState().isBusy ? renew(client, isOver) : this.#act(renew);
    }
    this.#finish(sentenceOf(session));
    // What can't be let go now is let go by the next step.
    await this.#callOff(client, receipt).catch(() => {});
  }

  #finish(reason: Ending): void {
    const platform = platformDisplayName(this.target.platform);
    this.show({
      step: "over",
      failure: t(`imChannel:hosted.over.${reason}`, { platform }),
      offersOwn: this.#offersOwn,
    });
  }

  async #callOff(client: LocalServerClient, receipt: Receipt | "damaged" | undefined): Promise<void> {
    const { platform, agentId, way } = this.target;
    if (await this.#isConnectedElsewhere(client, receipt)) {
      this.#isBlocked = false;
      return;
    }
    if (typeof receipt !== "object") {
      if (receipt === "damaged" || this.#isBlocked) await letGoOfAttempts(client, agentId, platform.id);
    } else if (way === "managed") {
      const { bindingId, requestId } = receipt;
      await client.cancelManagedBinding(platform.id, {
        agent_id: agentId,
        binding_id: bindingId,
        client_request_id: requestId,
      });
    } else {
      const { bindingId, requestId } = receipt;
      const named = bindingId ? { binding_id: bindingId } : { client_request_id: requestId };
      await letGoOfHosted(client, { action: "cancel", agent_id: agentId, kind: platform.id, ...named });
    }
    this.#isBlocked = false;
    this.#bindingId = undefined;
    if (receipt) await clearReceipt(this.#slot, receipt);
  }

  /** Another window may have connected a bot since, and not have cleared its receipt yet. */
  async #isConnectedElsewhere(client: LocalServerClient, receipt: Receipt | "damaged" | undefined): Promise<boolean> {
    const bindingId = typeof receipt === "object" ? receipt.bindingId : undefined;
    if (bindingId === undefined || bindingId === this.#bindingId) return false;
    return (await standingBindings(client, this.target.agentId)).includes(bindingId);
  }

  #isWaiting(): boolean {
    const { step } = this.view.getState();
    return (step === "waiting" || step === "appToken") && this.isCurrent();
  }

  #next(): number | undefined {
    if (!this.#isWaiting()) return undefined;
    const now = Date.now();
    if (now < this.#looksUntil) return LOOK_MS;
    const toEnd = (this.#endsAt ?? 0) - now;
    return toEnd > 0 ? Math.min(toEnd + LOOK_MS, 2 ** 31 - 1) : undefined;
  }

  async #look(): Promise<void> {
    const client = currentIMClient();
    if (this.view.getState().isBusy || !this.#isWaiting()) return;
    const [revision, isLeft] = [this.#revision, this.standing()];
    // What the user does meanwhile counts more than what is read here.
    const isOver = () => isLeft() || revision !== this.#revision;
    if (client) await this.#read(client, isOver);
  }

  #explain(error: unknown): string {
    const platform = platformDisplayName(this.target.platform);
    const status = statusOf(error);
    if (this.#isBlocked) return t("imChannel:hosted.blocked", { platform });
    if (error instanceof CloudForwardAuthError) return t("imChannel:hosted.signIn");
    if (error instanceof GatewayFailure) {
      if (status === 401) return t("imChannel:hosted.signIn");
      if (status === 403) return t("imChannel:hosted.notAllowed");
    }
    if (isMissingRouteError(error)) return t("imChannel:hosted.notOffered", { platform });
    const fallback = isRefusal(error) ? "imChannel:hosted.connectionFailed" : "imChannel:hosted.noAnswer";
    return describeChannelError(error, t(fallback, { platform }));
  }
}

const statusOf = (error: unknown): number | undefined =>
  error instanceof GatewayFailure ? error.status : httpStatusOf(error);

const REFUSED: readonly unknown[] = [400, 401, 403, 404, 405, 409, 422];
/** It has certainly made nothing. */
function isRefusal(error: unknown): boolean {
  return !isUnclear(error) && (error instanceof LocalTransportError || REFUSED.includes(statusOf(error)));
}

const ENDINGS = {
  access_denied: "denied",
  telegram_manager_unavailable: "relay",
  slack_app_limit: "appLimit",
  slack_config_token_invalid: "slackToken",
  config_token_rejected: "slackToken",
  slack_refresh_token_required: "slackToken",
} as const;
type Ending = (typeof ENDINGS)[keyof typeof ENDINGS] | "expired" | "calledOff" | "failed";

function sentenceOf({ status, errorCode }: HostedSession): Ending {
  const code = errorCode?.trim().toLowerCase() ?? "";
  if (Object.hasOwn(ENDINGS, code)) return ENDINGS[code as keyof typeof ENDINGS];
  if (status === "expired" || status === "failed") return status;
  return "calledOff";
}
