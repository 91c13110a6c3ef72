import { AI_RESOURCE, PEER_DIRECTORY_PATH } from "#shared/cloud-protocol.ts";
import type { GatewayFailureCode, Region } from "#shared/cloud-protocol.ts";
import type { BearerCheck } from "../device-and-cloud.ts";
import { Faults, inPlaceOfAnswer, type LostAnswer } from "../http/faults.ts";
import { serve } from "../http/serve.ts";
import type { Incoming, Reply } from "../http/serve.ts";
import { cloudInOtherForm, hasNever, isUnheardOf } from "../other-forms.ts";
import { newWorld } from "../world.ts";
import type { World } from "../world.ts";
import { isPassword } from "./accounts.ts";
import type { AccountSeed } from "./accounts.ts";
import { billing, billingEnvelope, billingPages, billingPortal, isBilling } from "./billing/endpoints.ts";
import { isPayment, paymentEnvelope, payments } from "./billing/payments.ts";
import { cloudApi } from "./cloud-api.ts";
import type { StartHost } from "./cloud-hosts/cloud-hosts.ts";
import { agreementPages, agreements } from "./agreements.ts";
import { cloudHostApi, rentals } from "./cloud-hosts/endpoints.ts";
import { newCloud } from "./cloud.ts";
import type { Cloud } from "./cloud.ts";
import { deviceBindings, peerDirectory } from "./devices.ts";
import type { KnownDevice } from "./devices.ts";
import { connectorCompletion, connectors } from "./connectors/endpoints.ts";
import { withoutOwner } from "./connectors/custom/custom-connections.ts";
import { cloudConsent } from "./consent.ts";
import { crashReports } from "./crash-reports.ts";
import { customConnections } from "./connectors/custom/endpoints.ts";
import { servicePages } from "./connectors/service-pages.ts";
import { cloudApiEnvelope, gatewayEnvelope, peerDirectoryEnvelope, Refusal } from "./envelopes.ts";
import { refused } from "./families.ts";
import type { Family, Note } from "./families.ts";
import type { Delivery } from "./flows.ts";
import { notifications } from "./notifications/endpoints.ts";
import { cloudModels } from "./models.ts";
import { speech } from "./speech.ts";
import { trackingGateway } from "./tracking/gateway.ts";
import { pictures, profile } from "./profile.ts";
import { officeLayouts, systemOffice } from "./office-layouts.ts";
import { outsidePages } from "./outside/pages.ts";
import { providerPages } from "./provider-pages.ts";
import { hostedMessengers } from "./hosted-messengers.ts";
import { remoteAssistance } from "./remote-assistance.ts";
import { secondFactor } from "./second-factor.ts";
import { security } from "./security.ts";
import { handshakes, signIn } from "./sign-in.ts";
import { socialSignIn } from "./social.ts";
import { emptyState } from "./state.ts";
import type { SessionSeed } from "./tokens.ts";
import { agentStore, agentTransfers, takeAgentTransfer } from "./agent-transfers.ts";
import { feedback, feedbackOf, feedbackPages } from "./feedback.ts";
import { acceptVoices } from "./voice/accept.ts";
import { templatePages, templateShares } from "./templates/endpoints.ts";
import { appStore, storePages, takenBackIn } from "./store/endpoints.ts";
import type { CloudState } from "./state.ts";

const families: Family[] = [
  handshakes,
  signIn,
  socialSignIn,
  profile,
  security,
  secondFactor,
  cloudConsent,
  agreements,
  agreementPages,
  deviceBindings,
  cloudHostApi,
  remoteAssistance,
  agentTransfers,
  agentStore,
  hostedMessengers,
  cloudApi,
  notifications,
  appStore,
  templateShares,
  feedback,
  feedbackPages,
  templatePages,
  storePages,
  connectors,
  customConnections,
  connectorCompletion,
  billing,
  payments,
  rentals,
  billingPortal,
  billingPages,
  servicePages,
  cloudModels,
  speech,
  officeLayouts,
  peerDirectory,
  providerPages,
  crashReports,
  trackingGateway,
  outsidePages,
  pictures,
];

export type CloudOptions = {
  region: Region;
  world?: World;
  /** 127.0.0.1 unless told otherwise. */
  host?: string;
  port?: number;
  /** Accounts that exist whatever the state says, with the serial numbers of their devices. */
  accounts?: (AccountSeed & { devices?: string[]; sessions?: SessionSeed[] })[];
  devices?: KnownDevice[];
  /** What an earlier run left. Changed in place. */
  state?: CloudState;
  /** An older cloud that can't create accounts by code. */
  noSignInOrUp?: boolean;
  /** A code that the cloud would have sent. */
  onDelivery?: (delivery: Delivery) => void;
  /** Starts a device that somebody rents, and answers the name at which it is reached. */
  startHost?: StartHost;
  /** Answers pages that belong to the whole home. */
  besides?: (incoming: Incoming) => Promise<Reply> | undefined;
  /** The state may have changed. */
  onChange?: () => void;
};

type CloudFault =
  | { code: GatewayFailureCode; reason: string; meta?: Record<string, unknown> }
  /** The connection closes before anything ran. */
  | "reset"
  | LostAnswer
  /** Goes on as soon as the name is released. */
  | { hold: string };

export type SimulatedCloud = Awaited<ReturnType<typeof startCloud>>;

export async function startCloud(options: CloudOptions) {
  const { region, world = newWorld(), state = emptyState() } = options;
  const outbox: Delivery[] = [];
  const faults = new Faults<CloudFault>();
  let clockOffset = 0;
  let open = true;

  const cloud = newCloud(
    {
      region,
      state,
      now: () => Math.floor(world.now() / 1000) + clockOffset,
      url: () => listener.url,
      noSignInOrUp: options.noSignInOrUp ?? false,
      otherForms: () => world.otherForms,
    },
    (delivery) => {
      outbox.push(delivery);
      options.onDelivery?.(delivery);
    },
    options.startHost,
  );
  for (const device of options.devices ?? []) cloud.devices.report(device);
  for (const { devices = [], sessions = [], ...seed } of options.accounts ?? []) {
    const known = state.accounts.length;
    const account = cloud.accounts.seed(seed);
    if (state.accounts.length > known) for (const session of sessions) cloud.tokens.addSession(account, session);
    if (devices.length) cloud.billing.begin(account);
    for (const sn of devices) if (!cloud.devices.bindingOf(sn)) cloud.devices.bind(account, sn);
  }

  const answer = async (incoming: Incoming): Promise<Reply | "cut"> => {
    const besides = options.besides?.(incoming);
    if (besides) return besides;
    const note: Note = { executed: false, details: {} };
    const fault = faults.take(incoming.method, incoming.path) ?? world.cuts.take(incoming.method, incoming.path);
    const reply = await answerWith(fault, incoming, note);
    world.journal.add({
      time: world.now(),
      at: region,
      route: "cloud",
      method: incoming.method,
      path: incoming.path,
      ...(incoming.search && { query: incoming.search }),
      ...(reply !== "cut" && { status: reply.status }),
      ...note,
    });
    // What somebody answers on a page comes with its address.
    if (note.executed && (incoming.method !== "GET" || incoming.path.endsWith("/answer"))) options.onChange?.();
    if (reply !== "cut") reply.headers = { date: new Date(cloud.now() * 1000).toUTCString(), ...reply.headers };
    return reply;
  };

  const answerWith = async (fault: CloudFault | undefined, incoming: Incoming, note: Note): Promise<Reply | "cut"> => {
    if (fault === "reset") return "cut";
    if (typeof fault === "object") {
      if ("code" in fault) return refused(envelopeOf(incoming), new Refusal(fault.code, fault.reason, fault.meta));
      await world.holds.hold(fault.hold);
    }
    const refusal = world.refuses?.(incoming);
    if (refusal) return refusal;
    if (world.knowsOnlyConfirmed && isUnheardOf(incoming.path)) return hasNever();
    const answer = async (asked: Incoming) => answerFrom(cloud, asked, note);
    const reply = world.otherForms ? await cloudInOtherForm(incoming, answer) : await answer(incoming);
    return inPlaceOfAnswer(fault) ?? world.retold?.(incoming, reply) ?? reply;
  };

  const listener = await serve({ ...(options.host && { host: options.host }), port: options.port ?? 0, answer });
  listener.server.on("upgrade", acceptVoices(cloud, world));
  return {
    region,
    url: listener.url,
    outbox,
    /** Who talks with it aloud, and what goes wrong there. */
    voice: cloud.voice,
    /** Seconds by which the cloud's clock runs ahead. */
    get clockOffset() {
      return clockOffset;
    },
    set clockOffset(seconds: number) {
      clockOffset = seconds;
    },
    /** Failures that were reported to the makers. */
    crashReports: cloud.crashReports,
    /** As when the makers change the agreement about cloud models. */
    renewAgreement: (version: string) => {
      cloud.agreement = version;
    },
    /** What was used without a device, as the makers' gateway has unlocked it. */
    tracked: cloud.tracked,
    /** How long things took, as the makers were told. */
    figures: cloud.figures,
    /** The notices of an account, the newest first. */
    noticesOf: (identifier: string) => cloud.notices.of(cloud.accounts.find(identifier)?.id ?? "").items,
    /** Tells an account of something. One of the kinds of `samples.ts` needs nothing more. */
    notify: (identifier: string, notice: Record<string, unknown>) => {
      const account = cloud.accounts.find(identifier);
      return account && cloud.notices.add(account.id, notice);
    },
    /** The same for whoever owns the device, a moment later. */
    notifyOwner: (sn: string, notice: Record<string, unknown>) => {
      const owner = cloud.devices.bindingOf(sn)?.owner;
      if (owner)
        world.at(world.now() + 1000, () => {
          cloud.notices.add(owner, notice);
          options.onChange?.();
        });
    },
    /** An account as the cloud knows it, to look at. */
    account: (identifier: string) => cloud.accounts.find(identifier),
    /** Accounts that have none, by what they sign in with. */
    withoutDevices: () =>
      state.accounts
        .filter(({ id }) => !state.bindings.some(({ owner }) => owner === id))
        .map(({ email, phone, username }) => email ?? phone ?? username),
    /** Everybody, by what they sign in with. */
    identifiers: () => state.accounts.map(({ email, phone, username }) => email ?? phone ?? username),
    isOwned: (sn: string) => cloud.devices.bindingOf(sn) !== undefined,
    isPassword: (identifier: string, password: string) => {
      const account = cloud.accounts.find(identifier);
      return account !== undefined && isPassword(account, password);
    },
    /** How it has furnished its agents' office. */
    offerOffices: (...offices: Parameters<typeof systemOffice>[0][]) => {
      state.systemOffices = offices.map(systemOffice);
    },
    officeLayouts: (identifier: string) =>
      state.officeLayouts.filter(({ owner }) => owner === cloud.accounts.find(identifier)?.id),
    /** Its sign-ins that are still good. */
    sessionsOf: (identifier: string) => cloud.tokens.sessionsOf(cloud.accounts.find(identifier)?.id ?? ""),
    /** What an account has of credits and plan, to look at and to change. */
    credits: (identifier: string) => {
      const book = cloud.billing.bookOf(cloud.accounts.find(identifier)?.id ?? "");
      return { book, pools: cloud.billing.pools(book), uses: cloud.billing.uses(book) };
    },
    /** The book of all orders with their charges and deliveries. */
    purchases: cloud.purchases,
    /** Devices that are rented in the cloud. */
    hosts: cloud.hosts,
    accountId: (identifier: string) => cloud.accounts.find(identifier)?.id ?? "",
    /** What has changed by other ways than a request. */
    changed: () => options.onChange?.(),
    /** What goes wrong with plans and credits. */
    billingTrouble: cloud.billing.trouble,
    /** What goes wrong with the accounts of outside services. */
    connectorTrouble: cloud.connectors.trouble,
    /** The last try to connect such an account. */
    get connecting() {
      return cloud.connectors.latest;
    },
    /** As when the user answers on the service's page: as whom, or not at all, and why. */
    answerConnecting: (as?: string, why?: string) => {
      const attempt = cloud.connectors.latest;
      if (!attempt) throw new Error("nobody connects an account");
      if (why) cloud.connectors.refuse(attempt, why);
      else cloud.connectors.answer(attempt, as);
    },
    /** The accounts with outside services of whoever owns the device. */
    connectionsOf: (sn: string) => {
      const owner = cloud.accounts.byId(cloud.devices.bindingOf(sn)?.owner ?? "");
      return owner ? cloud.connectors.connectionsOf(owner) : [];
    },
    /** An encrypted agent that waits here for the device. */
    takeAgentTransfer: (sn: string, id: string) => takeAgentTransfer(cloud, sn, id),
    connectorPolicy: (sn: string, agent: string, service: string) => {
      const owner = cloud.accounts.byId(cloud.devices.bindingOf(sn)?.owner ?? "");
      return owner && cloud.connectors.policyOf(owner, agent, service);
    },
    /** As when the owner decides it elsewhere. */
    letUseConnector: (sn: string, agent: string, service: string, enabled: boolean, connection_id?: string) => {
      const owner = cloud.accounts.byId(cloud.devices.bindingOf(sn)?.owner ?? "");
      if (owner) cloud.connectors.decide(owner, agent, service, { provider_id: service, enabled, connection_id });
    },
    /** What a device asks about connections that its owner has set up. */
    ownConnection: (subject: string, id: string) => {
      const owner = cloud.accounts.byId(subject);
      return owner && cloud.customConnections.listOf(owner).find((one) => one.id === id);
    },
    saveOwnConnection: (
      subject: string,
      payload: Record<string, unknown>,
      { id, key }: { id: string | undefined; key: string | undefined },
    ) => {
      const owner = cloud.accounts.byId(subject);
      if (!owner) return undefined;
      try {
        const own = cloud.customConnections;
        const saved = id === undefined ? own.create(owner, payload, key) : own.update(owner, id, payload);
        options.onChange?.();
        return withoutOwner(saved);
      } catch {
        return undefined;
      }
    },
    /** The bots and applications with which it speaks for agents on messengers. */
    hosted: cloud.hosted,
    hostedBindings: (sn: string) => (cloud.devices.bindingOf(sn) ? cloud.hosted : undefined),
    /** As when somebody has looked at what users want to offer to others. */
    reviewPublications: (status: string) => cloud.customConnections.review(status),
    /** What users have reported to support, and the files that came with it. */
    get feedback() {
      return feedbackOf(cloud);
    },
    /** Submissions and listings that their author has taken back. */
    takenBack: () => takenBackIn(cloud),
    /** As after a restart of the gateway. */
    dropSigningSessions: () => cloud.signing.forgetAll(),
    /** The tokens of a fresh sign-in, for tests that aren't about signing in. */
    signIn: (identifier: string) => {
      const account = cloud.accounts.find(identifier);
      if (!account) throw new Error(`no account ${identifier}`);
      return cloud.tokens.deviceBundle(account, cloud.tokens.startSession(account));
    },
    revokeSessions: (identifier: string) => cloud.tokens.revoke(cloud.accounts.find(identifier)?.id ?? ""),
    /** The next request to this address ("METHOD /path") meets the fault, once. */
    fail: (request: string, fault: CloudFault) => faults.next(request, fault),
    /** As when somebody sets the device up for this account. */
    bind: (identifier: string, sn: string) => {
      const account = cloud.accounts.find(identifier);
      if (account) cloud.devices.bind(account, sn);
    },
    /** As when the owner unbinds the device somewhere else. */
    unbind: (sn: string) => {
      const binding = cloud.devices.bindingOf(sn);
      if (binding) cloud.devices.unbind(binding);
    },
    /** What a device has told the cloud of itself. */
    reported: (sn: string) => cloud.devices.known(sn),
    reportDevice: (device: KnownDevice) => cloud.devices.report(device),
    acceptBindToken: (token: string, sn: string) => cloud.devices.acceptBindToken(token, sn),
    checkBearer: (bearer: string | undefined, sn: string): BearerCheck =>
      open ? checkBearer(cloud, bearer, sn) : { verdict: "unreachable" },
    close: () => {
      open = false;
      return listener.close();
    },
  };
}

function answerFrom(cloud: Cloud, incoming: Incoming, note: Note): Promise<Reply> | Reply {
  for (const family of families) {
    const reply = family(incoming, cloud, note);
    if (reply) return reply;
  }
  note.unknown = true;
  return refused(envelopeOf(incoming), new Refusal("not_found", "NOT_FOUND"));
}

function envelopeOf({ path }: Incoming): typeof gatewayEnvelope {
  if (isPayment(path)) return paymentEnvelope;
  if (isBilling(path)) return billingEnvelope;
  if (path.startsWith("/api/vorn/v1/")) return gatewayEnvelope;
  return path === PEER_DIRECTORY_PATH ? peerDirectoryEnvelope : cloudApiEnvelope;
}

/** Whether a device may serve the owner of this bearer. Of a device whose key is known, one that opens more is refused. */
function checkBearer(cloud: Cloud, bearer: string | undefined, sn: string): BearerCheck {
  try {
    const hasKey = cloud.devices.known(sn)?.identityKey !== undefined;
    const claims = hasKey ? cloud.tokens.checkFor(sn, bearer) : cloud.tokens.check(bearer);
    if (claims.aud === AI_RESOURCE) return { verdict: "scope_insufficient" };
    const binding = cloud.devices.bindingOf(sn);
    if (binding?.owner !== claims.sub) return { verdict: "unbound" };
    return binding.barred ? { verdict: "denied" } : { verdict: "owner", subject: claims.sub };
  } catch (error) {
    if (error instanceof Refusal) return { verdict: "token_missing" };
    throw error;
  }
}
