import {
  count,
  dictionary,
  filledText,
  flag,
  list,
  oneOf,
  optional,
  plainRecord,
  record,
  text,
} from "#shared/readers.ts";
import type { ReadBy } from "#shared/readers.ts";

const account = record({
  /** The subject of the account's tokens. */
  id: filledText(64),
  username: text(200),
  name: text(200),
  email: optional(text(320)),
  phone: optional(text(40)),
  /** A picture as a data address. */
  avatar: optional(text(4_000_000)),
  /** Salt and hash, never the password. */
  password: optional(text(400)),
  /** The code that every one-time code of this account is. Others get random ones. */
  fixedCode: optional(text(6)),
  /** What the cloud demands before a sign-in or a code. */
  challenge: optional(oneOf("slider", "totp")),
  /** Sign-ins and refreshes hand out no tokens for the AI services. */
  noAiBundle: optional(flag),
  deactivated: optional(flag),
  /** Identities of other providers that sign in to this account. */
  google: optional(text(320)),
  wechat: optional(text(200)),
  recoveryEmail: optional(text(320)),
  /** The agreement about cloud models to which its owner has said yes. */
  cloudConsent: optional(record({ version: text(100), at: text(64) })),
  /** How the home's start-up announces it. */
  announcedAs: optional(text(320)),
  /** What the last start-up has announced holds beside what its owner had changed before. */
  announced: optional(record({ identifier: text(320), password: optional(text(400)) })),
  /** The secret that it shares with the user's authenticator, and the hashes of codes that stand in for it. */
  totp: optional(text(200)),
  backupCodes: optional(list(text(100))),
});
export type Account = ReadBy<typeof account>;

const binding = record({
  id: filledText(64),
  owner: filledText(64),
  sn: filledText(64),
  name: optional(text(200)),
  boundAt: text(40),
  /** Bound, but the account may not use it. */
  barred: optional(flag),
});
export type Binding = ReadBy<typeof binding>;

/** What a client says about a sign-in: method, platform, device name and the like. */
export const loginDetails = dictionary(text(400), 30);

const session = record({
  id: filledText(64),
  owner: filledText(64),
  startedAt: count,
  seenAt: optional(count),
  details: optional(loginDetails),
});
export type Session = ReadBy<typeof session>;

const refreshToken = record({
  hash: filledText(64),
  session: filledText(64),
  resource: text(200),
  /** Seconds since 1970. */
  expiresAt: count,
});

const loginRecord = record({ id: filledText(64), owner: filledText(64), createdAt: count, details: loginDetails });

/** An account of a user with an outside service. */
const connection = record({
  id: filledText(64),
  owner: filledText(64),
  service: filledText(64),
  /** How the service calls the account. */
  name: text(320),
  status: oneOf("active", "expired", "revoked"),
  /** Counts how often its credential was replaced. */
  generation: count,
  /** Seconds since 1970. */
  updatedAt: count,
});
export type Connection = ReadBy<typeof connection>;

/** What an account has of credits and plan. Times are seconds since 1970, amounts thousandths of a credit. */
const creditBook = record({
  owner: filledText(64),
  begunAt: count,
  /** It has used credits for more than a year before. */
  hasPast: flag,
  plan: optional(
    record({
      /** Stays when the plan renews itself or changes. */
      id: optional(count),
      code: filledText(64),
      cycle: oneOf("monthly", "yearly"),
      /** "wechat" and "alipay" sell single periods, the others renew by themselves. */
      provider: oneOf("stripe", "paypal", "alipay", "wechat"),
      startsAt: count,
      endsAt: count,
      isCancelled: optional(flag),
      /** PayPal confirms a change of the renewal only then. */
      renewalChange: optional(record({ stops: flag, heldAt: count })),
      /** The next period is bought already. */
      hasNext: optional(flag),
      /** The provider hasn't confirmed the renewal. */
      isUnconfirmed: optional(flag),
      blockedBy: optional(text(100)),
    }),
  ),
  bought: list(record({ at: count, milli: count, expiresAt: optional(count) })),
  spent: list(record({ at: count, milli: count })),
  /** The card that pays by itself, with the session that has put it there. */
  card: optional(record({ brand: text(40), last4: text(4), session: optional(text(100)) })),
});
export type CreditBook = ReadBy<typeof creditBook>;

const payments = list(record({ at: count, amount: count }));

/** A quote, or what became of it or of any other wish to buy. Amounts are the smallest units of the currency. */
const paymentOrder = record({
  id: filledText(64),
  /** The number that people see. */
  no: filledText(64),
  owner: filledText(64),
  key: optional(text(200)),
  /** What is bought, in the words of the wire. */
  request: plainRecord,
  /** What the quote was about by which it is bought. */
  bought: optional(plainRecord),
  /** By a code for the phone, on a provider's page, or with the saved card. */
  way: oneOf("code", "page", "card"),
  provider: optional(text(40)),
  /** What it costs, what older payments are worth, and what is left to pay. */
  price: count,
  credit: count,
  amount: count,
  currency: text(3),
  state: oneOf("quoted", "pending", "paid", "no_payment_required", "canceled", "expired", "failed"),
  delivery: oneOf("not_started", "processing", "succeeded", "failed"),
  createdAt: count,
  expiresAt: count,
  /** When the delivery succeeds or fails. */
  dueAt: optional(count),
  failsThen: optional(flag),
  /** The keys with which its delivery was asked for again. */
  recoveries: optional(list(text(200))),
  charges: payments,
  refunds: payments,
});
export type PaymentOrder = ReadBy<typeof paymentOrder>;

/** A device that somebody rents. */
const rentedHost = record({
  id: filledText(64),
  subscription: filledText(64),
  sn: filledText(64),
  owner: filledText(64),
  source: oneOf("paid", "redeem"),
  product: filledText(64),
  orderNo: optional(text(100)),
  /** The code that was typed for it. */
  code: optional(text(100)),
  createdAt: count,
  /** When it has been set up. */
  readyAt: count,
  expiresAt: count,
  /** Who takes the money, where that isn't a card. */
  provider: optional(oneOf("paypal")),
  /** The next period is paid already, by this order. */
  renewedBy: optional(text(100)),
  /** Its data is gone. */
  destroyedAt: optional(count),
  failed: optional(flag),
  /** What its owner has to know of although it runs. */
  trouble: optional(oneOf("renewal_failed", "action_required")),
  /** Warnings that were shown, by their stage and end. */
  shown: list(text(200)),
});
export type RentedHost = ReadBy<typeof rentedHost>;
/** How somebody has furnished the office of the agents. The content is the client's. */
const officeLayout = record({
  id: filledText(64),
  owner: filledText(64),
  name: text(400),
  source_layout_id: optional(text(200)),
  payload: plainRecord,
  revision: count,
  created_at: text(40),
  updated_at: text(40),
});
export type OfficeLayoutRow = ReadBy<typeof officeLayout>;
/** An office that comes with the house. */
const officeSystemLayout = record({
  id: filledText(64),
  name: text(400),
  is_system: flag,
  is_default: flag,
  deletable: flag,
  editable: flag,
  schema_version: count,
  payload: plainRecord,
  revision: count,
  created_at: text(40),
  updated_at: text(40),
});
export type OfficeSystemRow = ReadBy<typeof officeSystemLayout>;
const noticeFeed = record({
  owner: filledText(64),
  /** The newest first. */
  items: list(plainRecord),
  preferences: list(plainRecord),
});
export type NoticeFeed = ReadBy<typeof noticeFeed>;

/** All that a cloud remembers from one run to the next. The one usable secret in it is that of authenticators. */
export const cloudState = record({
  accounts: list(account),
  bindings: list(binding),
  sessions: list(session),
  refreshTokens: list(refreshToken),
  loginRecords: list(loginRecord),
  connections: (value): Connection[] => list(connection)(value) ?? [],
  /** Connections that users have set up themselves, as they were sent, without their credentials. */
  customConnections: (value): Record<string, unknown>[] => list(plainRecord)(value) ?? [],
  /** What users offer of them to others. */
  publications: (value): Record<string, unknown>[] => list(plainRecord)(value) ?? [],
  /** What agents may use, by account, agent and connector. */
  connectorPolicies: (value): Record<string, Record<string, unknown>> => dictionary(plainRecord)(value) ?? {},
  /** Accounts that already got the connections with which everybody begins. */
  connectionsBegun: (value): string[] => list(filledText(64))(value) ?? [],
  creditBooks: (value): CreditBook[] => list(creditBook)(value) ?? [],
  rentedHosts: (value): RentedHost[] => list(rentedHost)(value) ?? [],
  paymentOrders: (value): PaymentOrder[] => list(paymentOrder)(value) ?? [],
  officeLayouts: (value): OfficeLayoutRow[] => list(officeLayout)(value) ?? [],
  /** In place of the usual ones. */
  systemOffices: (value): OfficeSystemRow[] => list(officeSystemLayout)(value) ?? [],
  /** Which of them an account's office has: its id by the account's. */
  activeOfficeLayouts: (value): Record<string, string> => dictionary(text(200))(value) ?? {},
  noticeFeeds: (value): NoticeFeed[] => list(noticeFeed)(value) ?? [],
  /** Bots with which the cloud speaks for agents on messengers. */
  hostedBindings: (value): Record<string, unknown>[] => list(plainRecord)(value) ?? [],
  /** Submissions and listings of the store that their authors have taken back. */
  takenBack: (value): string[] => list(text(200))(value) ?? [],
});
export type CloudState = ReadBy<typeof cloudState>;

export const emptyState = (): CloudState => ({
  accounts: [],
  bindings: [],
  sessions: [],
  refreshTokens: [],
  loginRecords: [],
  connections: [],
  connectionsBegun: [],
  hostedBindings: [],
  takenBack: [],
  creditBooks: [],
  paymentOrders: [],
  rentedHosts: [],
  noticeFeeds: [],
  customConnections: [],
  publications: [],
  connectorPolicies: {},
  officeLayouts: [],
  systemOffices: [],
  activeOfficeLayouts: {},
});
