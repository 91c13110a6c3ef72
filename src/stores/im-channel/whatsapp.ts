import { t } from "#src/i18n/imChannel.ts";
import { acquireDeviceTunnelAccess, tunnelRegion } from "#src/services/devices/tunnel-access.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import {
  httpStatusOf,
  type LocalServerClient,
  LocalServerError,
  type WhatsAppCloudOnboardingStatus,
} from "#src/services/local-server/index.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import { getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import { currentIMClient, currentIMLists, loadIMChannels } from "./channels.ts";
import { SetupSteps, Told, type Work } from "./steps.ts";
import { Watch } from "./watch.ts";

export type WhatsAppTarget = { agentId: string; agentName: string; channel?: IMChannel | undefined };
/** What the user copies from Meta's console. It leaves with one request and is kept nowhere. */
export type WhatsAppKeys = { phone_number_id: string; access_token: string; app_secret: string };

export type WhatsAppView = {
  step: "keys" | "console" | "owner" | "done";
  isBusy: boolean;
  failure?: string | undefined;
  status?: WhatsAppCloudOnboardingStatus | undefined;
};

const TUNNEL_MS = 30_000;
const LOOK_MS = 3000;
const LOOKS_FOR_MS = 120_000;
const CREDENTIALS: readonly unknown[] = [95002, 95005];

/** Connects an agent to WhatsApp, which reaches the device through its public address. */
export class WhatsAppSetup extends SetupSteps<WhatsAppView> {
  readonly target: WhatsAppTarget;
  #channelId: number | undefined;
  #looksUntil = 0;
  readonly #watch = new Watch({
    look: () => this.#look(),
    next: () => (this.#isWaiting() && Date.now() < this.#looksUntil ? LOOK_MS : undefined),
    onBack: () => void (this.#looksUntil = Date.now() + LOOKS_FOR_MS),
  });

  constructor(target: WhatsAppTarget) {
    super({ step: "keys", isBusy: false });
    this.target = target;
    this.#channelId = target.channel?.id;
  }

  enter = (): (() => void) => {
    this.#watch.begin();
    if (this.#channelId !== undefined) void this.goOn();
    return () => {
      this.end();
      this.#watch.end();
    };
  };

  #isWaiting(): boolean {
    const { step } = this.view.getState();
    return (step === "console" || step === "owner") && this.isCurrent();
  }

  save = (keys: WhatsAppKeys): Promise<void> =>
    this.#act(async (client, isOver) => {
      const { agentId, agentName } = this.target;
      if (this.#channelId === undefined) await this.#requirePlace();
      if (isOver()) return;
      const known = this.#channelId === undefined ? {} : { channel_id: this.#channelId };
      const told = await client.startWhatsAppCloudOnboarding({ agent_id: agentId, name: agentName, ...known, ...keys });
      if (!isOver()) await this.#withAddress(client, isOver, told);
    });

  /** Goes on with a channel that isn't ready yet. */
  goOn = (): Promise<void> =>
    this.#act(async (client, isOver) => {
      const told = await client.getWhatsAppCloudOnboardingStatus(this.target.agentId, this.#channelId ?? 0);
      if (!isOver()) await this.#withAddress(client, isOver, told);
    });

  /** What was saved stays until other keys take its place. */
  changeKeys = (): void => {
    this.view.setState({ step: "keys", failure: undefined });
  };

  async #requirePlace(): Promise<void> {
    await loadIMChannels(true);
    const lists = currentIMLists(this.target.agentId);
    const decision = lists && decideSetup(lists, getPlatformConfigOrUnknown("whatsapp_cloud"), true);
    if (decision?.kind === "begin") return;
    throw new Told(decision?.kind === "refused" ? decision.reason : t("imChannel:error.validationStale"));
  }

  /** Meta has to reach the device from outside. */
  async #withAddress(client: LocalServerClient, isOver: () => boolean, told: WhatsAppCloudOnboardingStatus) {
    this.#accept(told);
    if (!told.requires_tunnel_grant) return;
    const region = tunnelRegion();
    const access = await acquireDeviceTunnelAccess(client, {
      region,
      timeoutMs: TUNNEL_MS,
      isCurrent: () => !isOver(),
      repairIfRequired: true,
    });
    const ready = await client.startWhatsAppCloudOnboarding({
      coordinated_tunnel: true,
      agent_id: this.target.agentId,
      channel_id: told.channel.id,
      ...(access.grant && { tunnel_grant: { ...access.grant, region: access.region } }),
    });
    if (!isOver()) this.#accept(ready);
  }

  #accept(status: WhatsAppCloudOnboardingStatus): void {
    this.#channelId = status.channel.id;
    const isReady = status.webhook_verified && status.paired_owner;
    const step = isReady ? "done" : status.webhook_verified ? "owner" : "console";
    if (isReady) loadIMChannels(true).catch(() => {});
    this.view.setState({ step, status });
  }

  #act = async (work: Work): Promise<void> => {
    this.#looksUntil = Date.now() + LOOKS_FOR_MS;
    await this.run(work, explain);
    this.#watch.plan();
  };

  async #look(): Promise<void> {
    const { step, isBusy } = this.view.getState();
    const client = currentIMClient();
    if (isBusy || !client || this.#channelId === undefined || !this.#isWaiting()) return;
    const isOver = this.standing();
    const told = await client.getWhatsAppCloudOnboardingStatus(this.target.agentId, this.#channelId);
    if (!isOver() && !this.view.getState().isBusy && this.view.getState().step === step) this.#accept(told);
  }
}

/** Only sentences of ours: answers of the device and of Meta can hold keys. */
function explain(error: unknown): string {
  if (error instanceof LocalServerError && CREDENTIALS.includes(error.code)) return t("imChannel:whatsApp.credentials");
  if (httpStatusOf(error) === 403) return t("imChannel:whatsApp.forbidden");
  return describeChannelError(error, t("imChannel:whatsApp.failed"));
}
