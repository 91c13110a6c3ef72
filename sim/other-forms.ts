import { isRecord } from "#shared/readers.ts";
import { isUnconfirmed } from "#shared/unconfirmed.ts";
import type { Incoming, Reply } from "./http/serve.ts";

/**
 * Devices and clouds of other ages may answer in several forms, all of which a client has to take. Tests run with either:
 * `MORVANE_SIMULATED_FORMS=other` before the command lets every simulated cloud and device answer in the other one.
 */
export const answersInOtherForms = (): boolean => process.env["MORVANE_SIMULATED_FORMS"] === "other";
/** Or as services that know none of the addresses that nobody has confirmed. */
export const knowsOnlyConfirmed = (): boolean => process.env["MORVANE_SIMULATED_FORMS"] === "confirmed";

/** Without it there is no way into a device at all. */
const INDISPENSABLE = "/api/v1/auth/exchange";
export const isUnheardOf = (path: string): boolean => path !== INDISPENSABLE && isUnconfirmed(path);

type Form = {
  /** "METHOD /path", in which a part with ":" stands for any. */
  at: string;
  /** The answer's data in its other form. */
  data?: (data: unknown) => unknown;
  /** An older service doesn't know pages, and answers all of a list. */
  pageless?: true;
  /** The answer as a whole. */
  reply?: (reply: Reply) => Reply;
};

const only = (member: string) => (data: unknown) =>
  isRecord(data) && Array.isArray(data[member]) ? data[member] : data;
const without =
  (...members: string[]) =>
  (data: unknown) =>
    isRecord(data) ? Object.fromEntries(Object.entries(data).filter(([name]) => !members.includes(name))) : data;
/** Some services know members of their records by other names. */
const named =
  (names: Readonly<Record<string, string>>) =>
  (data: unknown): unknown => {
    if (Array.isArray(data)) return data.map(named(names));
    if (!isRecord(data)) return data;
    return Object.fromEntries(Object.entries(data).map(([name, value]) => [names[name] ?? name, named(names)(value)]));
  };
const emptyIsNull = (data: unknown) =>
  isRecord(data)
    ? Object.fromEntries(
        Object.entries(data).map(([name, value]) => [name, Array.isArray(value) && !value.length ? null : value]),
      )
    : data;
/** The next word for "not yet" is one that nobody here knows. */
const waitsInOtherWords = (data: unknown) =>
  isRecord(data) && data["status"] === "pending" ? { ...data, status: "being_prepared" } : data;
const waitsWithoutReason = (data: unknown) =>
  isRecord(data) && data["status"] === "pending" ? without("last_error_code")(data) : data;
/** A row that can't be read hides none of the others. */
const withBadRow = (data: unknown) =>
  isRecord(data) && Array.isArray(data["items"])
    ? { ...data, items: [{ id: null }, ...(data["items"] as unknown[])] }
    : data;
/** Some services answer the data alone. */
export const withoutEnvelope = (reply: Reply): Reply =>
  isRecord(reply.json) && isRecord(reply.json["data"]) ? { ...reply, json: reply.json["data"] } : reply;

/** What a router says that has never heard of the address. */
const plainly404 = (reply: Reply): Reply =>
  reply.status === 404
    ? { status: 404, headers: { "content-type": "text/plain" }, bytes: "404 page not found" }
    : reply;

export const hasNever = (): Reply => plainly404({ status: 404 });

const DEVICE: readonly Form[] = [
  { at: "GET /api/v1/apps", data: without("drafts") },
  { at: "GET /api/v1/hardware-connectors/client-devices", reply: hasNever },
  { at: "GET /api/v1/album/:/items", pageless: true, data: only("items") },
  { at: "GET /api/v1/file/face/clusters", data: (data) => named({ photo_count: "size" })(only("clusters")(data)) },
  { at: "GET /api/v1/file/face/clusters/:/photos", data: only("photos") },
  { at: "GET /api/v1/file/index/list-by-category", pageless: true, data: only("items") },
  { at: "GET /api/v1/file/tags", data: (data) => ({ tags: named({ name: "label" })(data) }) },
  { at: "GET /api/v1/dav/credentials", data: only("credentials") },
  {
    at: "GET /api/v1/system/device",
    data: (data) =>
      isRecord(data) ? { ...(without("device_sn")(data) as object), sn: data["sn"] ?? data["device_sn"] } : data,
  },
  {
    at: "GET /gateway/v1/device-sync/snapshot",
    reply: (reply) => ({ ...reply, json: without("code", "msg")(reply.json) }),
  },
  { at: "GET /api/v1/device/info", reply: withoutEnvelope },
  {
    at: "GET /api/v1/hardware-connectors/smart-home/bridges/authorization-sessions/:",
    data: without("bridge_id"),
  },
  ...["telegram/official", "discord/official", "slack/shared", "slack/byo", "telegram/byo"].map((way) => ({
    at: `GET /api/v1/channel/${way}/status`,
    data: waitsInOtherWords,
  })),
  { at: "GET /api/v1/channel/chat-created", reply: plainly404 },
  {
    at: "GET /api/v1/channel/slack/manifest-template",
    data: (data) => (isRecord(data) ? data["manifest"] : data),
  },
  ...[
    "POST /api/v1/file/list",
    "GET /api/v1/file/access-rules",
    "GET /api/v1/album",
    "GET /api/v1/apps/admin/usage",
    "GET /api/v1/apps/:/versions",
    "GET /api/v1/apps/:/tasks",
    "GET /api/v1/agent/model-state",
    "POST /api/v1/file/index/time-buckets",
    "POST /api/v1/file/semantic-search",
    "GET /api/v1/file/recent-activity",
  ].map((at) => ({ at, data: emptyIsNull })),
  { at: "GET /api/v1/file/snapshot/targets", data: only("targets") },
  { at: "GET /api/v1/file/snapshot/snapshots/:/entries", data: only("entries") },
  // It is at it, and its status tells when it is done.
  {
    at: "POST /api/v1/device/unbind",
    data: (data) => (isRecord(data) ? { ...data, state: "CLEARING", ble_advertising: false } : data),
  },
  { at: "GET /api/v1/store/qapps/installed", data: emptyIsNull },
  { at: "GET /api/v1/store/qapps/installs", data: emptyIsNull },
  { at: "GET /api/v1/apps/admin/store-submissions", data: emptyIsNull },
];

const CLOUD: readonly Form[] = [
  {
    at: "GET /api/vorn/v1/devices",
    data: named({
      deviceName: "device_name",
      deviceModel: "device_model",
      lan_ip: "lanIp",
      local_server_port: "localServerPort",
      peer_id: "peerId",
      basic_snapshot: "basicSnapshot",
      runtime_snapshot: "runtimeSnapshot",
    }),
  },
  { at: "GET /v1/api/cloudhost/my-hosts", data: only("hosts") },
  { at: "GET /api/vorn/v1/cloud/cloud-host/orders", data: withBadRow },
  { at: "GET /agent/v1/api/connectors/auth-sessions/:/status", data: waitsWithoutReason },
  { at: "GET /agent/v1/api/connectors/oauth-states/:/status", data: waitsWithoutReason },
  {
    at: "GET /api/vorn/v1/me/identities",
    data: (data) => named({ display: "name", linked_at: "bound_at" })(only("identities")(data)),
  },
  { at: "POST /api/vorn/v1/auth/change-password/verify", data: without("flow_id") },
  { at: "GET /agent/v1/api/store/qapps", data: only("items") },
  ...["", "/custom-connections", "/custom-connection-templates", "/publications", "/policies/:"].map((list) => ({
    at: `GET /agent/v1/api/connectors${list}`,
    data: emptyIsNull,
  })),
  { at: "GET /agent/v1/api/orvell/shares", data: emptyIsNull },
  { at: "GET /v1/api/notifications", data: emptyIsNull },
  { at: "GET /v1/api/notifications/preferences", data: emptyIsNull },
  { at: "GET /api/vorn/v1/cloud/checkouts", reply: (reply) => ({ ...reply, json: emptyIsNull(reply.json) }) },
];

const fits = (at: string, { method, path }: Pick<Incoming, "method" | "path">): boolean => {
  const [wanted = "", pattern = ""] = at.split(" ");
  const [parts, asked] = [pattern.split("/"), path.split("/")];
  return (
    method === wanted && parts.length === asked.length && parts.every((part, at) => part === ":" || part === asked[at])
  );
};

/** Answers a request as a service of another age would. */
async function inOtherForm(
  forms: readonly Form[],
  incoming: Incoming,
  answer: (incoming: Incoming) => Promise<Reply>,
): Promise<Reply> {
  const form = forms.find(({ at }) => fits(at, incoming));
  if (!form) return answer(incoming);
  const query = new URLSearchParams(incoming.query);
  if (form.pageless) {
    query.delete("offset");
    query.set("limit", "100000");
  }
  const reply = await answer({ ...incoming, query });
  const { json } = reply;
  const told =
    form.data && reply.status < 300 && isRecord(json)
      ? { ...reply, json: { ...json, data: form.data(json["data"]) } }
      : reply;
  return form.reply?.(told) ?? told;
}

export const deviceInOtherForm = (incoming: Incoming, answer: (incoming: Incoming) => Promise<Reply>) =>
  inOtherForm(DEVICE, incoming, answer);
export const cloudInOtherForm = (incoming: Incoming, answer: (incoming: Incoming) => Promise<Reply>) =>
  inOtherForm(CLOUD, incoming, answer);
