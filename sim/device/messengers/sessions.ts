import { randomBytes, randomUUID } from "node:crypto";
import type { Reply } from "../../http/serve.ts";
import { awaitOutsideAnswer } from "../../outside-answers.ts";
import { type Device, keptFor } from "../device.ts";
import { ok, refusal } from "../replies.ts";
import { refusalOf } from "./kinds.ts";
import { type Channel, messengersOf } from "./store.ts";

const LIFE_MS = 300_000;
/** So long the device takes to make a channel of a scan. */
const SAVING_MS = 2000;

export type StartRequest = {
  agent_id?: string | undefined;
  domain?: string | undefined;
  /** The channel that gets a new key. */
  channel_id?: number | undefined;
  expected_absent?: boolean | undefined;
  expected_revision?: number | undefined;
  bot_token?: string | undefined;
  app_token?: string | undefined;
  /** The place in a chat that is held for it. */
  reservation_id?: string | undefined;
};

export type Session = StartRequest & {
  id: string;
  kind: string;
  code: string;
  expiresAt: number;
  status: "pending" | "saving" | "success" | "denied" | "expired" | "error";
  channel?: Channel;
  /** What the messenger says about the keys. */
  refused?: string | undefined;
};

/** Their bots wait for a first message. */
const WANTS_OWNER = ["dingtalk", "slack", "discord"];

const SCANNED: Record<string, (session: Pick<Session, "id" | "code" | "domain">) => Record<string, string>> = {
  feishu: ({ id, code, domain }) => ({
    // As long as the real one, which makes a code that few cameras like.
    qr_url: `https://open.${domain === "lark" ? "larksuite.com" : "feishu.cn"}/page/launcher?user_code=${code}&from=onboarding&scene=bot_for_agent&template=${"personal-agent-".repeat(16)}v1&tp=${id}`,
    qr_url_short: `/api/v1/channel/feishu/onboarding/qr/${id}`,
  }),
  wecom: ({ code }) => ({
    qr_url: `https://work.weixin.qq.com/ai/qc/gen?source=tolv&scode=${code}`,
    auth_url: `https://work.weixin.qq.com/ai/qc/auth?source=tolv&scode=${code}`,
  }),
  dingtalk: ({ code }) => ({ qr_url: `https://open-dev.dingtalk.com/openapp/registration?user_code=${code}` }),
  wechat: ({ code }) => ({ qr_url: `https://liteapp.weixin.qq.com/q/tolv?qrcode=${code}&bot_type=3` }),
};

/** Set-ups that wait for a phone. The device goes on with them whoever looks, and for five minutes. */
export class Onboarding {
  readonly #device: Device;
  readonly sessions = new Map<string, Session>();
  /** What the next starts answer in place of their own addresses. */
  readonly otherAddresses: string[] = [];
  started = 0;

  constructor(device: Device) {
    this.#device = device;
  }

  /** Those that could still make a channel. */
  get open(): Session[] {
    return [...this.sessions.values()].filter((session) => this.#statusOf(session) === "pending");
  }

  #statusOf(session: Session): Session["status"] {
    if (session.status === "pending" && this.#device.world.now() >= session.expiresAt) session.status = "expired";
    return session.status;
  }

  start(kind: string, request: StartRequest): Reply {
    const { agent_id: agentId = "main", channel_id: channelId } = request;
    const messengers = messengersOf(this.#device);
    const bound = messengers.channels.find((channel) => channel.kind === kind && channel.agent_id === agentId);
    const known = channelId === undefined ? undefined : messengers.find(channelId);
    const isStale =
      (request.expected_absent && bound) ||
      (channelId !== undefined && (!known || known.revision !== (request.expected_revision ?? known.revision)));
    if (isStale) return refusal(409, "the channel has changed", { code: 95009 });
    if (messengers.traits.region === "cn" && ["slack", "telegram", "discord"].includes(kind))
      return refusal(403, "not here", { code: 95008 });
    const id = kind === "feishu" ? `fso_${randomUUID().replaceAll("-", "")}` : `set-${randomUUID()}`;
    const expiresAt = this.#device.world.now() + LIFE_MS;
    const session: Session = {
      ...request,
      agent_id: agentId,
      id,
      kind,
      code: randomBytes(12).toString("hex"),
      expiresAt,
      status: "pending",
    };
    this.sessions.set(id, session);
    this.started++;
    // Its page can be opened on the computer, too.
    awaitOutsideAnswer(session.code, (as) => this.answer(session, as === undefined ? "refuse" : "allow"));
    this.#checkKeys(session);
    const other = this.otherAddresses.shift();
    return ok({
      session_id: id,
      interval: this.#device.pace === 0 ? 0.05 : 2,
      expires_in: LIFE_MS / 1000,
      expires_at: Math.floor(expiresAt / 1000),
      ...SCANNED[kind]?.(session),
      ...(other !== undefined && { qr_url: other, auth_url: "" }),
    });
  }

  /** Keys need no phone. The device forgets them with this. */
  #checkKeys(session: Session): void {
    const { bot_token: bot, app_token: app } = session;
    delete session.bot_token;
    delete session.app_token;
    if (!bot) return;
    const refused = refusalOf(session.kind, bot) ?? refusalOf(session.kind, app ?? "", "app");
    if (refused) Object.assign(session, { status: "error", refused });
    else if (session.kind !== "discord") this.answer(session, "allow");
  }

  poll(id: string): Reply {
    const session = this.sessions.get(id);
    if (!session) return refusal(404, "no such set-up", { code: 95001, type: "not_found" });
    const { domain, channel } = session;
    const status = this.#statusOf(session);
    return ok({
      status: status === "saving" ? "pending" : status,
      ...(status === "saving" && { status_reason_key: "channel.onboarding.saving" }),
      ...(session.refused && {
        error_code: session.refused,
        error_message: "device-own-words: refused",
        request_id: "0123456789abcdef0123456789abcdef",
      }),
      ...(session.refused === "slack_bot_scope_missing" && { missing_scopes: ["chat:write", "im:history"] }),
      ...(domain && { domain }),
      ...(channel && { channel }),
      ...(session.kind === "discord" && {
        oauth_url: `https://discord.com/oauth2/authorize?client_id=${session.code}&scope=bot&response_type=code&state=${session.code}`,
        bot_name: "Tolv",
      }),
    });
  }

  /** What has run out can't be called off any more. */
  cancel(id: string): Reply {
    const session = this.sessions.get(id);
    if (!session) return refusal(404, "no such set-up", { code: 95001, type: "not_found" });
    if (this.#statusOf(session) === "expired") return refusal(410, "the code has run out", { code: 95019 });
    const made = session.channel;
    this.sessions.delete(id);
    if (session.kind !== "wechat") return ok();
    return ok(made ? { outcome: "configured", channel_id: made.id } : { outcome: "cancelled" });
  }

  byCode = (text: string): Session | undefined =>
    [...this.sessions.values()].find((session) => text.includes(session.code) || text.includes(session.id));

  /** What the owner presses on the phone. */
  answer(session: Session, how: "allow" | "refuse" | "expire"): void {
    if (this.#statusOf(session) !== "pending") return;
    if (how !== "allow") {
      session.status = how === "refuse" ? "denied" : "expired";
      return;
    }
    session.status = "saving";
    if (this.#device.pace === 0) return this.#save(session);
    const { world, scope } = this.#device;
    scope.add(world.at(world.now() + SAVING_MS, () => this.#save(session)));
  }

  /** The scan counts, also when nobody waits for it any more. */
  #save(session: Session): void {
    const messengers = messengersOf(this.#device);
    const { kind, agent_id: agentId = "main", domain } = session;
    const known =
      (session.channel_id === undefined ? undefined : messengers.find(session.channel_id)) ??
      messengers.channels.find((channel) => channel.kind === kind && channel.agent_id === agentId);
    const fresh = { app_id: `bot-${session.code.slice(0, 8)}`, has_secret: true, ...(domain && { domain }) };
    const name = this.#device.chat.agents.find(({ id }) => id === agentId)?.name ?? agentId;
    session.channel =
      known ??
      messengers.add({
        kind,
        agent_id: agentId,
        name,
        ...fresh,
        ...(WANTS_OWNER.includes(kind) && { paired_owner: false }),
        ...(session.reservation_id && { created_via_chat: true }),
      });
    if (known) {
      messengers.change(known, { ...fresh, config_generation: known.config_generation + 1 });
      messengers.takeKey(known.id, "valid");
    }
    session.status = "success";
  }
}

export const onboardingOf = keptFor((device) => new Onboarding(device));
