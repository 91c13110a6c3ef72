import { createStore } from "zustand/vanilla";
import { t } from "#src/i18n/imChannel.ts";
import { acquireFeishuPublicQrUrl, releaseFeishuPublicQrLease } from "#src/services/im-channel/feishu-qr.ts";
import { describeChannelError, withReference } from "#src/services/im-channel/failures.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import {
  changeFailureText,
  isMissingRouteError,
  LocalServerError,
  type LocalServerClient,
} from "#src/services/local-server/index.ts";
import { trackEvent } from "#src/services/tracking/index.ts";
import { channelConfigBaseline, type IMChannel } from "#src/utils/im-channel/channel.ts";
import type { ChannelOnboardingPoll, ChannelOnboardingStart } from "#src/utils/im-channel/onboarding.ts";
import { channelCodeEndsAttempt } from "#src/utils/im-channel/failure-classes.ts";
import { getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import {
  type QrPayload,
  resolveScanFirstQrPayload,
  resolveScanFirstWebAuthorizationUrl,
} from "#src/utils/im-channel/scan/qr-payload.ts";
import {
  isScanFirstChannelIdentityCandidate,
  resolveScanFirstState,
  type ScanFirstState,
} from "#src/utils/im-channel/scan/scan-state.ts";
import { kindOfService, type ScanFirstService } from "#src/utils/im-channel/scan/services.ts";
import { wechatStatusMessage } from "#src/utils/im-channel/scan/wechat-reason.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import { statusReasonText } from "#src/utils/im-channel/status-reason.ts";
import { standingWithChannels, currentIMClient, currentIMLists, imDeviceKey, loadIMChannels } from "../channels.ts";
import { abandonOnboarding, clearLeftovers } from "./leftovers.ts";

export type ScanTarget = {
  service: ScanFirstService;
  agentId: string;
  /** The channel that is signed in anew; without it a new one is made. */
  channel?: IMChannel | undefined;
};

export type ScanView = {
  /** "closed" once whoever began it has left. */
  state: "starting" | ScanFirstState | "closed";
  /** What the code says; none where nothing may be shown. */
  code?: string | undefined;
  /** The same for the browser of this computer. */
  webAddress?: string | undefined;
  /** When the code runs out, by `performance.now()`. */
  endsAt?: number | undefined;
  channel?: IMChannel | undefined;
  failure?: string | undefined;
  /** The device can't do it, so that no other code helps. */
  isImpossible?: boolean;
};

/** A device opens a line by itself and may take its time; what the user doesn't see isn't counted. */
const FINISHING_MS = 120_000;
const LOOK_MS = 3000;
const SESSION_LOST: readonly unknown[] = [95001, 95019, 404];
const STATE_CHANGED = 95002;

/** Elsewhere the code says that what was typed is wrong, and here nobody has typed anything. */
const refusalText = (error: unknown, otherwise: string): string =>
  error instanceof LocalServerError && error.code === STATE_CHANGED
    ? t("imChannel:error.validationStale")
    : describeChannelError(error, otherwise);

/**
 * One try to connect a messenger with a scan. The device acts by itself: whatever the phone has done is found out and
 * taken over, and nothing is left behind that could still make a channel.
 */
export class ScanAttempt {
  readonly view = createStore<ScanView>(() => ({ state: "starting" }));
  readonly #target: ScanTarget;
  #shown: ScanFirstState = "scan";
  #isBegun = false;
  readonly #device = imDeviceKey();
  readonly #begun = standingWithChannels();
  #client: LocalServerClient | undefined;
  #session: ChannelOnboardingStart | undefined;
  #told: ChannelOnboardingPoll | undefined;
  /** A scan has made it, and it doesn't work. The next code is for this one, as an agent has no room for a second. */
  #broken: IMChannel | undefined;
  /** Raised by every new code; what began under an earlier one ends without a word. */
  #generation = 0;
  /** Gives back the short way to the code that the device has lent. */
  #endRoute = () => {};
  #timer: ReturnType<typeof setTimeout> | undefined;
  #finishing = { seenMs: 0, since: 0 };

  constructor(target: ScanTarget) {
    this.#target = target;
  }

  /** Whoever comes first begins it, and ends it for all by leaving. Others only go. */
  enter(): () => void {
    if (this.#isBegun) return () => {};
    this.#isBegun = true;
    document.addEventListener("visibilitychange", this.#onVisible);
    void this.renew();
    return () => this.#close();
  }

  get #kind(): string {
    return kindOfService(this.#target.service);
  }

  get broken(): IMChannel | undefined {
    return this.#broken;
  }

  /** A new code, after everything earlier has been called off. */
  renew = async (): Promise<void> => {
    const generation = this.#next();
    this.#show({ state: "starting" });
    await this.#abandon();
    if (!(await clearLeftovers())) return this.#fail(generation, t("imChannel:scan.cancelUnconfirmed"));
    if (this.#isStale(generation)) return;
    const request = await this.#checked(generation);
    const client = currentIMClient();
    if (!request || this.#isStale(generation)) return;
    if (!client) return this.#fail(generation, t("imChannel:error.connectFirst"));
    try {
      const start = await client.startChannelOnboarding(this.#kind, request);
      if (this.#isStale(generation)) return void abandonOnboarding(client, this.#device ?? "", this.#kind, start);
      this.#client = client;
      this.#session = start;
      this.#present(generation, client, start);
    } catch (error) {
      if (isMissingRouteError(error)) {
        this.#fail(generation, changeFailureText(error, ""));
        if (!this.#isStale(generation)) this.view.setState({ isImpossible: true });
        return;
      }
      // A set-up whose answer was lost shows its code to nobody, and runs out by itself.
      const text = t(`imChannel:scan.${isUnclear(error) ? "noAnswer" : "startFailed"}`);
      this.#fail(generation, refusalText(error, text));
    }
  };

  #close(): void {
    this.#next();
    document.removeEventListener("visibilitychange", this.#onVisible);
    if (this.#shown !== "success") this.#track(this.#shown, "cancelled");
    this.#show({ state: "closed" });
    // The scan may have gone through in the last moment.
    void this.#abandon().then(() => (!this.#begun.isOver() ? loadIMChannels(true).catch(() => {}) : undefined));
  }

  #next(): number {
    clearTimeout(this.#timer);
    this.#finishing = { seenMs: 0, since: 0 };
    return ++this.#generation;
  }

  #isStale = (generation: number): boolean => generation !== this.#generation || this.#begun.isOver();

  #show(next: ScanView): void {
    this.#endRoute();
    this.#endRoute = () => {};
    this.view.setState(next, true);
  }

  #fail(generation: number, failure: string, channel = this.view.getState().channel): void {
    if (this.#isStale(generation)) return;
    this.#broken = channel ?? this.#broken;
    this.#track("actionable-error", "failed");
    this.#show({ state: "actionable-error", failure, channel });
  }

  async #abandon(): Promise<void> {
    const [session, client] = [this.#session, this.#client];
    this.#session = undefined;
    this.#told = undefined;
    if (session && client) await abandonOnboarding(client, this.#device ?? "", this.#kind, session);
  }

  /** What the device's lists say right before something is written. Undefined when there is nothing to begin. */
  async #checked(generation: number) {
    const { service, agentId, channel } = this.#target;
    const platform = getPlatformConfigOrUnknown(service);
    const domain = service === "feishu" || service === "lark" ? { domain: service } : {};
    try {
      if (!(await loadIMChannels(true))) return this.#fail(generation, t("imChannel:error.connectFirst"));
    } catch (error) {
      return this.#fail(generation, describeChannelError(error, t("imChannel:error.validationProbeFailed")));
    }
    const lists = currentIMLists(agentId);
    if (!lists) return this.#fail(generation, t("imChannel:error.validationProbeFailed"));
    const known = channel ?? this.#broken;
    const now = known && lists.connected.find((row) => row.channel?.id === known.id)?.channel;
    if (now) {
      const revision = channelConfigBaseline(now);
      return {
        agent_id: agentId,
        ...domain,
        channel_id: now.id,
        ...(revision !== undefined && { expected_revision: revision }),
        ...(now.updated_at !== undefined && { expected_updated_at: now.updated_at }),
      };
    }
    if (channel) return this.#fail(generation, t("imChannel:error.channelNotFound"));
    const decision = decideSetup(lists, platform, true);
    if (decision.kind === "begin") return { agent_id: agentId, ...domain, expected_absent: true };
    // A scan of before has made it.
    if (decision.kind === "open" && decision.row.channel) this.#follow(generation, decision.row.channel);
    else if (decision.kind === "refused") this.#fail(generation, decision.reason);
    else this.#fail(generation, t("imChannel:scan.domainMismatch"));
    return undefined;
  }

  #present(generation: number, client: LocalServerClient, start: ChannelOnboardingStart): void {
    const { service } = this.#target;
    const codeFor = (publicQrUrl?: string) =>
      resolveScanFirstQrPayload(service, start, { publicQrUrl, deviceBase: client.baseUrl });
    const payload = codeFor();
    const webAddress = resolveScanFirstWebAuthorizationUrl(service, start);
    if ("rejected" in payload) {
      console.warn("[im-channel] the device offered a code that can't be shown:", payload.rejected);
      void this.#abandon();
      return this.#fail(generation, t("imChannel:scan.noCode"));
    }
    const seconds = start.expires_in ?? (start.expires_at === undefined ? NaN : start.expires_at - Date.now() / 1000);
    // Whose clocks differ too much has to be told by the device.
    const endsAt = seconds > 0 ? performance.now() + seconds * 1000 : undefined;
    this.#show({ state: "scan", code: payload.value, webAddress, endsAt });
    this.#later(generation, start.interval * 1000);
    if (service === "feishu" || service === "lark") void this.#shorten(generation, client, start, codeFor);
  }

  /** Takes a code that cameras like better, once the way that it needs is open. */
  async #shorten(
    generation: number,
    client: LocalServerClient,
    { session_id: id }: ChannelOnboardingStart,
    codeFor: (publicQrUrl: string) => QrPayload,
  ): Promise<void> {
    const isWanted = () => !this.#isStale(generation) && this.view.getState().state === "scan";
    const address = await acquireFeishuPublicQrUrl(client, id, isWanted);
    const short = address ? codeFor(address) : undefined;
    if (!short) return;
    const release = () => void releaseFeishuPublicQrLease(client, id);
    if (!isWanted()) return release();
    this.#endRoute = release;
    if ("value" in short) this.view.setState({ code: short.value });
  }

  #later(generation: number, ms: number): void {
    clearTimeout(this.#timer);
    if (!document.hidden) this.#timer = setTimeout(() => void this.#look(generation), ms);
  }

  /** What happened while nobody looked is found out at once. */
  readonly #onVisible = (): void => {
    this.#countFinishing();
    const { state } = this.view.getState();
    if (state === "scan" || state === "finishing") this.#later(this.#generation, 0);
  };

  #countFinishing(): void {
    const now = performance.now();
    if (this.#finishing.since) this.#finishing.seenMs += now - this.#finishing.since;
    this.#finishing.since = !document.hidden && this.view.getState().state === "finishing" ? now : 0;
  }

  async #look(generation: number): Promise<void> {
    const [session, client] = [this.#session, this.#client];
    const { channel } = this.view.getState();
    try {
      if (session && client) {
        const told = await client.pollChannelOnboarding(this.#kind, session.session_id);
        if (this.#isStale(generation)) return;
        this.#told = told;
      }
      // The list counts more than what the set-up tells of its channel.
      const isSettled = this.#told === undefined || this.#told.status !== "pending";
      if (isSettled) await loadIMChannels(true);
      if (this.#isStale(generation)) return;
      this.#project(generation, isSettled ? this.#landed(this.#told?.channel ?? channel) : undefined);
    } catch (error) {
      if (this.#isStale(generation)) return;
      const code = error instanceof LocalServerError ? error.code : undefined;
      if (SESSION_LOST.includes(code)) return void this.#lost(generation, t("imChannel:scan.expired"));
      if (!channelCodeEndsAttempt(code)) return this.#goOn(generation);
      void this.#abandon();
      void this.#lost(generation, refusalText(error, t("imChannel:scan.startFailed")));
    }
  }

  /**
   * The device no longer knows the set-up, as after a start or when the code ran out, or it has refused it for good. A
   * channel may be there all the same.
   */
  async #lost(generation: number, failure: string): Promise<void> {
    this.#session = undefined;
    await loadIMChannels(true).catch(() => {});
    if (this.#isStale(generation)) return;
    const landed = (this.#target.channel ?? this.#broken) ? undefined : this.#landed();
    if (landed) this.#follow(generation, landed);
    else this.#fail(generation, failure);
  }

  #landed(known?: IMChannel): IMChannel | undefined {
    const { service, agentId } = this.#target;
    const rows = currentIMLists(agentId)?.connected.flatMap(({ channel }) => channel ?? []) ?? [];
    return rows.find((row) => isScanFirstChannelIdentityCandidate(row, service, agentId, known?.id)) ?? known;
  }

  /** A channel that is there already, on its way to work. */
  #follow(generation: number, channel: IMChannel): void {
    this.#told = undefined;
    this.#project(generation, channel);
  }

  #project(generation: number, channel: IMChannel | undefined): void {
    const { service } = this.#target;
    const state = resolveScanFirstState({ service, onboarding: this.#told, channel });
    const before = this.view.getState();
    if (state === "scan") return this.#goOn(generation);
    // From here on there is nothing left that could be scanned.
    if (state === "actionable-error") {
      const failure = this.#whyNot(channel);
      void this.#abandon();
      return this.#fail(generation, failure, channel);
    }
    if (this.#told?.status === "success") this.#session = undefined;
    if (state === "success") this.#broken = undefined;
    this.#show({ state, channel });
    if (state === "success") {
      this.#track(state, "completed");
      return;
    }
    if (before.state !== "finishing") this.#finishing = { seenMs: 0, since: performance.now() };
    this.#goOn(generation);
  }

  #whyNot(channel: IMChannel | undefined): string {
    const status = this.#told?.status;
    const reason = channel ? undefined : statusReasonText(this.#told?.status_reason_key);
    if (reason) return withReference(reason, this.#told);
    if (status === "denied" || status === "expired") return t(`imChannel:scan.${status}`);
    if (this.#target.service === "wechat" && channel) return wechatStatusMessage(channel, this.#told);
    return channel ? t("imChannel:scan.connectionFailed") : t("imChannel:scan.startFailed");
  }

  #goOn(generation: number): void {
    this.#countFinishing();
    const { state, endsAt } = this.view.getState();
    // A device that can't be asked would have dropped it by now.
    const isOver = state === "scan" && endsAt !== undefined && performance.now() > endsAt + LOOK_MS;
    if (isOver) return this.#fail(generation, t("imChannel:scan.expired"));
    if (this.#finishing.seenMs > FINISHING_MS) return this.#fail(generation, t("imChannel:scan.tooLong"));
    this.#later(generation, this.#session ? this.#session.interval * 1000 : LOOK_MS);
  }

  /** Five fixed words and nothing else: no name, no id, no address. */
  #track(state: ScanFirstState, outcome: "cancelled" | "completed" | "failed"): void {
    this.#shown = state;
    trackEvent("im_channel", "scan_first_transition", {
      im_platform: this.#target.service,
      state,
      outcome,
      ...(outcome === "failed" && { error_code: "scan_first_failed", error_stage: this.#session ? "scan" : "start" }),
    });
  }
}
