import { t } from "#src/i18n/imChannel.ts";
import {
  type CLIAuthAttemptToken,
  CLIAuthFenceStorageError,
  currentCLIAuthAttemptToken,
  nextCLIAuthAttemptToken,
} from "#src/services/im-channel/cli-auth-fence.ts";
import { describeChannelError, isChannelForbidden } from "#src/services/im-channel/failures.ts";
import {
  type CLIAuthResult,
  type LocalServerClient,
  LocalServerError,
  LocalTransportError,
} from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { normalizeOrNull } from "#shared/authorization/allowed-addresses.ts";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import {
  dataAccessFlowStatus,
  type DataAccessFailure,
  isDataAccessInFlight,
  presentDataAccessError,
} from "#src/utils/im-channel/data-access.ts";
import { feishuStoredDomainMatches, normalizeFeishuDomain } from "#src/utils/im-channel/platforms.ts";
import { markAgentNewSession } from "#src/utils/storage/skill-install-mark.ts";
import { currentIMClient, currentIMLists, loadIMChannels } from "./channels.ts";
import { SetupSteps, Told, type Work } from "./steps.ts";
import { Watch } from "./watch.ts";

export type DataAccessTarget = { channel: IMChannel; agentName: string; service: string };

export type DataAccessView = {
  step: "ask" | "preparing" | "authorize" | "failed" | "done";
  isBusy: boolean;
  /** Why the last press did nothing. */
  failure?: string | undefined;
  /** Why the authorization has ended. */
  end?: DataAccessFailure | undefined;
  /** What the device prepares now. */
  prepares?: string | undefined;
  /** Where the user allows it; WeCom asks on the phone. */
  address?: string | undefined;
  /** Tells that nothing is allowed yet: after the user has asked, or once the automatic checks have ended. */
  isQuiet?: boolean | undefined;
};

const READ_S = 1.5;
const CHECK_S = 3;
const MOST_CHECKS = 40;
const CHANNEL_NOT_FOUND = 95001;

/**
 * Lets an agent read what its owner has at Feishu or WeCom. The device runs it by itself and outlives every window: so
 * whoever leaves ends it, and whoever comes back finds how it stands.
 */
export class DataAccessSetup extends SetupSteps<DataAccessView> {
  readonly target: DataAccessTarget;
  readonly #kind: string;
  #client: LocalServerClient | undefined;
  #token: CLIAuthAttemptToken | undefined;
  #attemptId = "";
  /** A request that may begin something is on its way. */
  #isBeginning = false;
  #isLeft = false;
  #checks = 0;
  #interval: number | undefined;
  readonly #watch = new Watch({
    look: () => this.#look(),
    next: () => this.#next(),
    onBack: () => void (this.#checks = 0),
  });

  constructor(target: DataAccessTarget) {
    const isRunning = isDataAccessInFlight(dataAccessFlowStatus(target.channel));
    super({ step: isRunning ? "preparing" : "ask", isBusy: false });
    this.target = target;
    this.#kind = target.channel.kind;
  }

  enter = (): (() => void) => {
    this.#watch.begin();
    if (this.view.getState().step === "preparing") void this.#watch.now();
    return this.#leave;
  };

  #leave = (): void => {
    this.#watch.end();
    this.#isLeft = true;
    const { step } = this.view.getState();
    this.end();
    // What is on its way ends itself as soon as it has an answer.
    if (!this.#isBeginning && (step === "preparing" || step === "authorize")) void this.#endQuietly();
  };

  begin = (): Promise<void> =>
    this.#act(async (client, isOver) => {
      const isRetry = this.view.getState().step === "failed";
      await this.#requireChannel();
      if (isOver()) return;
      const token = await nextCLIAuthAttemptToken();
      if (isOver()) return;
      this.#token = token;
      this.#checks = 0;
      this.#isBeginning = true;
      try {
        const told = await this.#send(client, token, isRetry);
        if (!isOver()) this.#apply(told);
      } finally {
        this.#isBeginning = false;
        if (this.#isLeft) void this.#endQuietly();
      }
    });

  /** What may have begun is looked up, never sent again. */
  async #send(client: LocalServerClient, token: CLIAuthAttemptToken, isRetry: boolean): Promise<CLIAuthResult> {
    const { id, app_id: appId } = this.target.channel;
    const isNamed = this.#kind === "feishu" && this.#attemptId && appId;
    const expected = isNamed ? { attemptId: this.#attemptId, appId } : undefined;
    return settled(
      () =>
        isRetry ? client.retryCLIAuth(this.#kind, id, token, expected) : client.startCLIAuth(this.#kind, id, token),
      async () => {
        const told = await client.getCLIAuthStatus(this.#kind, id);
        return ["none", "paused"].includes(this.#statusOf(told)) ? undefined : told;
      },
    );
  }

  /** Another window may have changed or disconnected it. */
  async #requireChannel(): Promise<void> {
    const { id, agent_id: agentId } = this.target.channel;
    await loadIMChannels(true);
    const rows = currentIMLists(agentId)?.connected ?? [];
    if (!rows.some(({ channel }) => channel?.id === id)) throw new Told(t("imChannel:error.channelNotFound"));
  }

  /** The user has allowed it, or says so. */
  check = (): Promise<void> =>
    this.#act(async (client, isOver) => {
      const told = await client.checkCLIAuth(this.#kind, this.target.channel.id);
      if (isOver()) return;
      this.#checks = 0;
      this.#apply(told);
      // Who has asked hears that there is nothing yet.
      if (this.view.getState().step === "authorize") this.view.setState({ isQuiet: true });
    });

  /** True when the device runs nothing of it any more. */
  pause = async (): Promise<boolean> => {
    let isEnded = false;
    await this.#act(async (client, isOver) => {
      const told = await this.#pause(client);
      isEnded = !isDataAccessInFlight(this.#statusOf(told));
      if (!isOver()) this.#apply(told);
    });
    return isEnded;
  };

  async #pause(client: LocalServerClient): Promise<CLIAuthResult> {
    const through = this.#token ?? currentCLIAuthAttemptToken() ?? (await nextCLIAuthAttemptToken());
    const expected = this.#kind === "feishu" && this.#attemptId ? { attemptId: this.#attemptId } : undefined;
    return client.pauseCLIAuth(this.#kind, this.target.channel.id, through, expected);
  }

  /** Without a window nobody would know that it still runs. If it can't be ended, the channel's row says so. */
  async #endQuietly(): Promise<void> {
    try {
      if (this.#client) await this.#pause(this.#client);
    } catch (error) {
      console.warn("[im-channel] data access couldn't be ended", error instanceof Error ? error.name : "");
    }
    if (this.isCurrent()) await loadIMChannels(true).catch(() => {});
  }

  #act = async (work: Work): Promise<void> => {
    await this.run(
      (client, isOver) => {
        this.#client = client;
        return work(client, isOver);
      },
      (error) => this.#explain(error),
    );
    this.#watch.plan();
  };

  #explain(error: unknown): string {
    const { service } = this.target;
    if (error instanceof CLIAuthFenceStorageError) return t("imChannel:dataAccess.failure.state", { service });
    if (error instanceof LocalTransportError) return t("imChannel:dataAccess.failure.network", { service });
    return describeChannelError(error, t("imChannel:dataAccess.failure.check", { service }));
  }

  #statusOf = ({ channel, status }: CLIAuthResult): string => dataAccessFlowStatus(channel, status);

  /** An answer about another channel changes nothing. */
  #apply(told: CLIAuthResult): void {
    const { channel: own } = this.target;
    const { channel } = told;
    const isOther =
      channel &&
      (channel.id !== own.id ||
        channel.kind !== own.kind ||
        channel.agent_id !== own.agent_id ||
        (own.kind === "feishu" && !feishuStoredDomainMatches(channel, normalizeFeishuDomain(own.domain) ?? "feishu")));
    if (isOther) return console.warn("[im-channel] rejected mismatched data-access channel", own.id, channel.id);
    const status = this.#statusOf(told);
    this.#interval = told.interval;
    this.#attemptId = told.attempt_id?.trim() ?? channel?.data_access_attempt_id?.trim() ?? "";
    const change = (next: Omit<DataAccessView, "isBusy">) => {
      const { isBusy } = this.view.getState();
      this.view.setState({ ...next, isBusy }, true);
    };
    if (status === "on") {
      // The device has given the agent the skills for it.
      if (this.view.getState().step !== "done") markAgentNewSession(own.agent_id);
      change({ step: "done" });
      loadIMChannels(true).catch(() => {});
    } else if (status === "binding" || status === "preparing") {
      change({ step: "preparing", prepares: channel?.data_access_prepare_step ?? told.prepare_step });
    } else if (isDataAccessInFlight(status)) {
      const { address: known, isQuiet } = this.view.getState();
      change({ step: "authorize", address: normalizeOrNull(told.verification_url) ?? known, isQuiet });
    } else if (status === "none" || status === "paused") {
      change({ step: "ask" });
    } else {
      const expired = status === "expired" ? "login_timeout" : undefined;
      const end = presentDataAccessError(this.target.service, {
        errorCode: channel?.data_access_error_code ?? told.error_code ?? expired,
        errorClass: channel?.data_access_error_class ?? told.error_class,
        errorRetry: channel?.data_access_error_retry ?? told.error_retry,
        errorReferenceId: channel?.data_access_error_reference_id ?? told.error_reference_id,
      });
      change({ step: "failed", end });
    }
  }

  #next(): number | undefined {
    const { step } = this.view.getState();
    if (this.#isLeft || !this.isCurrent()) return undefined;
    if (step === "preparing") return (this.#interval ?? READ_S) * 1000;
    return step === "authorize" && this.#checks < MOST_CHECKS ? (this.#interval ?? CHECK_S) * 1000 : undefined;
  }

  /** Only a check learns what the user has just allowed. */
  async #look(): Promise<void> {
    const { step, isBusy } = this.view.getState();
    const client = currentIMClient();
    if (isBusy || !client || !this.isCurrent()) return;
    this.#client = client;
    const isOver = this.standing();
    const { id } = this.target.channel;
    const isCheck = step === "authorize";
    if (isCheck) this.#checks++;
    try {
      const told = await (isCheck ? client.checkCLIAuth(this.#kind, id) : client.getCLIAuthStatus(this.#kind, id));
      // What the user has pressed meanwhile counts more.
      if (!isOver() && !this.view.getState().isBusy && this.view.getState().step === step) this.#apply(told);
    } catch (error) {
      // Disconnected elsewhere, or no longer this account's: no later look has more luck.
      const isGone = error instanceof LocalServerError && error.code === CHANNEL_NOT_FOUND;
      if (isOver() || this.view.getState().isBusy || !(isGone || isChannelForbidden(error))) return;
      const end: DataAccessFailure = { message: describeChannelError(error), retry: "hidden" };
      this.view.setState({ step: "failed", isBusy: false, end }, true);
    } finally {
      if (!isOver() && this.#checks >= MOST_CHECKS) this.view.setState({ isQuiet: true });
    }
  }
}
