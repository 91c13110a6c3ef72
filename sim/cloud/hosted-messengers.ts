import { randomBytes, randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { filledText, flag, list, optional, record, text } from "#shared/readers.ts";
import { giveOutsideAnswer } from "../outside-answers.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, signedDeviceBearer } from "./families.ts";
import type { OutsideChoice, OutsideParty } from "./outside/parties.ts";
import type { Account } from "./state.ts";

/** Where the user is sent from to the makers' own Slack application. */
export const HOSTED_START_HOST = "start.sim-cloud.example";
const LIFE_SECONDS = 600;

export type HostedRequest = {
  kind: string;
  /** "managed": the cloud makes an application of the user's own. */
  mode: "official" | "shared" | "managed_byo";
  agent_id: string;
  agent_name: string;
  device_sn: string;
  client_request_id: string;
  bot_name?: string | undefined;
  agent_incarnation?: string | undefined;
  /** It takes the place of the bot that is there, once it is allowed. */
  telegram_rebind_v1?: boolean | undefined;
};

/** How the cloud holds an agent's place on a messenger. */
export type Binding = HostedRequest & {
  binding_id: string;
  status: "pending" | "app_token_required" | "connected" | "failed" | "cancelled" | "disconnected";
  error_code?: string;
  expiresAt: number;
  /** Stands in the address that the user opens. */
  state: string;
};

export type CleanupTarget = { binding_id: string; client_request_id?: string | undefined; device_sn: string };

/** One page plays the messengers for the clouds of both regions. */
const opened = new BoundedMap<string, { binding: Binding; bindings: HostedBindings }>(1000);

/** The bots and applications with which the cloud speaks for agents. */
export class HostedBindings {
  readonly #now: () => number;
  /** All that messengers have ever seen, the newest last. */
  readonly made: Binding[];
  /** Requests that were called off before they came. */
  readonly #calledOff = new Set<string>();
  /** What the messenger keeps when the next one is let go. */
  keeps = false;

  constructor(now: () => number, made: Binding[] = []) {
    this.#now = now;
    this.made = made;
    for (const binding of made) opened.set(binding.state, { binding, bindings: this });
  }

  /** The same request makes one binding, however often it comes. */
  create(request: HostedRequest): Binding {
    const known = this.find(request.device_sn, { client_request_id: request.client_request_id });
    if (known) return known;
    const standing = this.made.find(
      (one) =>
        one.kind === request.kind &&
        one.agent_id === request.agent_id &&
        one.device_sn === request.device_sn &&
        ["pending", "app_token_required", ...(request.telegram_rebind_v1 ? [] : ["connected"])].includes(
          this.statusOf(one),
        ),
    );
    if (standing) throw new Refusal("conflict", "BINDING_EXISTS");
    if (this.#calledOff.has(request.client_request_id)) throw new Refusal("conflict", "REQUEST_CANCELLED");
    const binding: Binding = {
      ...request,
      binding_id: randomUUID(),
      status: "pending",
      expiresAt: this.#now() + LIFE_SECONDS,
      state: randomBytes(16).toString("hex"),
    };
    this.made.push(binding);
    opened.set(binding.state, { binding, bindings: this });
    return binding;
  }

  find = (sn: string, by: { binding_id?: string | undefined; client_request_id?: string | undefined }) =>
    this.made.find(
      (one) =>
        one.device_sn === sn &&
        (by.binding_id ? one.binding_id === by.binding_id : one.client_request_id === by.client_request_id),
    );

  statusOf = ({ status, expiresAt }: Binding): Binding["status"] | "expired" =>
    status === "pending" && this.#now() >= expiresAt ? "expired" : status;

  answer(binding: Binding, as: string | undefined): void {
    if (this.statusOf(binding) !== "pending") return;
    if (as === undefined) Object.assign(binding, { status: "failed", error_code: "access_denied" });
    else
      binding.status = binding.mode === "managed_byo" && binding.kind === "slack" ? "app_token_required" : "connected";
  }

  /** Lets go of one. What was never asked for can't come any more. */
  end(target: CleanupTarget): { binding_id: string; outcome: string; correlation_id?: string } {
    const binding = this.find(target.device_sn, target);
    if (!binding && target.client_request_id) this.#calledOff.add(target.client_request_id);
    const wasConnected = binding?.status === "connected";
    if (binding) binding.status = "disconnected";
    const isKept = wasConnected && this.keeps;
    return {
      binding_id: target.binding_id,
      outcome: isKept ? "disconnected_provider_cleanup_required" : "disconnected",
      ...(isKept && { correlation_id: `ref-${target.binding_id.slice(0, 8)}` }),
    };
  }

  addressOf({ kind, mode, state }: Binding): string {
    if (kind === "telegram") return `https://t.me/${mode === "official" ? "TolvBot" : "TolvMakerBot"}?start=${state}`;
    if (mode === "shared") return `https://${HOSTED_START_HOST}/im/hosted/slack/start?state=${state}`;
    const page = kind === "slack" ? "https://slack.com/oauth/v2/authorize" : "https://discord.com/oauth2/authorize";
    return `${page}?client_id=tolv&scope=bot&response_type=code&state=${state}`;
  }

  shown(binding: Binding) {
    const status = this.statusOf(binding);
    const { kind, mode, binding_id, agent_id, device_sn, client_request_id, error_code } = binding;
    return {
      ...(mode === "shared" ? { shared_setup_version: 1, binding_mode: "shared" } : { protocol: "official_v1" }),
      kind,
      binding_id,
      agent_id,
      device_sn,
      client_request_id,
      status,
      connected: status === "connected",
      expires_at: new Date(binding.expiresAt * 1000).toISOString(),
      ...(status === "pending" && { auth_url: this.addressOf(binding) }),
      ...(error_code && { error_code }),
    };
  }
}

const asked = record({
  agent_id: filledText(200),
  agent_name: text(400),
  client_request_id: filledText(200),
  agent_incarnation: optional(filledText(128)),
  telegram_rebind_v1: optional(flag),
});
const target = record({ binding_id: filledText(400), client_request_id: optional(text(200)) });
const im = "/api/vorn/v1/devices/:sn/im";
const own = (cloud: Cloud, account: Account, sn: string): string => cloud.devices.require(account, "sn", sn).sn;

export const hostedMessengers = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  route("POST", `${im}/official/:kind`, asked, ({ params, body }, { cloud, account }) => {
    const device_sn = own(cloud, account, params.sn);
    const { hosted } = cloud;
    return hosted.shown(hosted.create({ ...body, device_sn, kind: params.kind, mode: "official" }));
  }),
  route("POST", `${im}/slack/shared`, asked, ({ params, body }, { cloud, account }) => {
    const device_sn = own(cloud, account, params.sn);
    return cloud.hosted.shown(cloud.hosted.create({ ...body, device_sn, kind: "slack", mode: "shared" }));
  }),
  route("POST", `${im}/cleanup`, record({ targets: list(target) }), ({ params, body }, { cloud, account }) => {
    const device_sn = own(cloud, account, params.sn);
    return { results: body.targets.map((one) => cloud.hosted.end({ ...one, device_sn })) };
  }),
]);

const attemptAt = ({ searchParams }: URL) => opened.get(searchParams.get("state") ?? searchParams.get("start") ?? "");

/** The user has answered on the messenger's page. It asks for a binding of the cloud, or for a device's own bot. */
export const settleHosted = ({ address, as }: OutsideChoice): void => {
  const found = attemptAt(address);
  if (found) found.bindings.answer(found.binding, as);
  else giveOutsideAnswer(address.searchParams.get("state"), as);
};

export const messengerParties: readonly OutsideParty[] = [
  { name: "Slack", at: ["slack.com", "api.slack.com", HOSTED_START_HOST], settle: settleHosted },
  { name: "Discord", at: ["discord.com"], settle: settleHosted },
  {
    name: "Meta",
    at: ["developers.facebook.com"],
    settle: ({ address, as }) => giveOutsideAnswer(address.hostname, as),
  },
  {
    name: "DingTalk",
    at: ["login.dingtalk.com", "open-dev.dingtalk.com", "oapi.dingtalk.com"],
    settle: ({ address, as }) => giveOutsideAnswer(address.searchParams.get("user_code"), as),
  },
  {
    name: "WeCom",
    at: ["work.weixin.qq.com", "open.work.weixin.qq.com"],
    settle: ({ address, as }) => giveOutsideAnswer(address.searchParams.get("scode"), as),
  },
  { name: "WhatsApp", at: ["wa.me"], settle: ({ address, as }) => giveOutsideAnswer(address.pathname.slice(1), as) },
  { name: "Telegram", at: ["t.me", "web.telegram.org", "tg:"], settle: settleHosted },
];
