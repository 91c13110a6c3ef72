import type { Region } from "#shared/cloud-protocol.ts";
import { Accounts } from "./accounts.ts";
import { Billing } from "./billing/billing.ts";
import { Purchases } from "./billing/purchases.ts";
import { CloudHosts, type StartHost } from "./cloud-hosts/cloud-hosts.ts";
import { Challenges } from "./challenges.ts";
import { Connectors } from "./connectors/connectors.ts";
import { CustomConnections } from "./connectors/custom/custom-connections.ts";
import { FIRST_AGREEMENT } from "./consent.ts";
import { Devices } from "./devices.ts";
import { Flows } from "./flows.ts";
import type { Delivery } from "./flows.ts";
import { type Binding, HostedBindings } from "./hosted-messengers.ts";
import { NoticeFeeds } from "./notifications/feeds.ts";
import { SecondFactors } from "./second-factor.ts";
import { SigningSessions } from "./signing.ts";
import { SocialSignIns } from "./social.ts";
import type { CloudState } from "./state.ts";
import { Tokens } from "./tokens.ts";
import { type Voice, VoiceTrouble } from "./voice/session.ts";

/** What the endpoints of one region's cloud work with. */
export type Cloud = {
  region: Region;
  /** Seconds since 1970 by this cloud's own clock. */
  now: () => number;
  /** Its address, once it listens. */
  url: () => string;
  state: CloudState;
  signing: SigningSessions;
  tokens: Tokens;
  accounts: Accounts;
  challenges: Challenges;
  flows: Flows;
  secondFactors: SecondFactors;
  social: SocialSignIns;
  devices: Devices;
  connectors: Connectors;
  billing: Billing;
  purchases: Purchases;
  hosts: CloudHosts;
  customConnections: CustomConnections;
  /** With which the cloud speaks for agents on messengers. */
  hosted: HostedBindings;
  notices: NoticeFeeds;
  /** What the makers have heard: as it came, and with its places in the source. */
  crashReports: { raw: string; event: Record<string, unknown> }[];
  /** Of how long things took. */
  figures: ({ raw: string } & Record<string, unknown>)[];
  /** What users without a device have used. */
  tracked: { raw: string; event: Record<string, unknown> }[];
  /** Who talks with it aloud, and what goes wrong there. */
  voice: Voice;
  /** An older cloud that can't create accounts by code. */
  noSignInOrUp: boolean;
  /** It answers as a cloud of another age would. */
  otherForms: () => boolean;
  /** The agreement about cloud models that holds now. */
  agreement: string;
};

export function newCloud(
  of: Pick<Cloud, "region" | "now" | "url" | "state" | "noSignInOrUp" | "otherForms">,
  deliver: (delivery: Delivery) => void,
  startHost?: StartHost,
): Cloud {
  const billing = new Billing(of.state, of.now, of.region);
  const devices = new Devices(of.state, of.now);
  const hosts = new CloudHosts(of.state, of.now, startHost);
  return {
    ...of,
    signing: new SigningSessions(),
    tokens: new Tokens(of.state, of.now),
    accounts: new Accounts(of.state),
    challenges: new Challenges(of.now),
    flows: new Flows(of.now, deliver),
    secondFactors: new SecondFactors(),
    social: new SocialSignIns(of.now),
    devices,
    connectors: new Connectors(of.state, of.now),
    billing,
    purchases: new Purchases(of.state, of.now, of.region, billing, hosts),
    hosts,
    customConnections: new CustomConnections(of.state, of.now, () => !of.otherForms()),
    hosted: new HostedBindings(of.now, of.state.hostedBindings as Binding[]),
    notices: new NoticeFeeds(of.state, of.now, devices),
    crashReports: [],
    agreement: FIRST_AGREEMENT,
    figures: [],
    tracked: [],
    voice: { trouble: new VoiceTrouble(), sessions: [], open: 0, hasToldNote: false },
  };
}
