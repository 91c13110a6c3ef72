import { createHash } from "node:crypto";
import { filledText, optional, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../http/routes.ts";
import type { Incoming } from "../http/serve.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, pages, signedDeviceBearer } from "./families.ts";
import type { Account, Session } from "./state.ts";

const MAX_PICTURE_BYTES = 2 * 1024 * 1024;

export const profile = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  route("GET", "/api/vorn/v1/me", noBody, (_asked, { cloud, account }) => profileOf(cloud, account)),
  route(
    "PATCH",
    "/api/vorn/v1/me",
    record({ name: optional(text(200)), username: optional(text(200)) }),
    ({ body }, { cloud, account }) => profileOf(cloud, Object.assign(account, body)),
  ),
  route("POST", "/api/vorn/v1/me/avatar", noBody, async ({ bytes, headers }, { cloud, account }) => {
    account.avatar = await readPicture(bytes, headers);
    return profileOf(cloud, account);
  }),

  // --- ways to sign in

  route("GET", "/api/vorn/v1/me/identities", noBody, (_asked, { account }) => ({ identities: identitiesOf(account) })),
  route("POST", "/api/vorn/v1/me/identities/wechat", record({ code: filledText(2048) }), ({ body }, member) => {
    const grant = member.cloud.social.redeem(body.code.trim());
    if (!grant || !("wechat" in grant)) throw new Refusal("bad_request", "SOCIAL_WECHAT_CODE_EXPIRED");
    const owner = member.cloud.accounts.linkedTo("wechat", grant.wechat);
    if (owner && owner.id !== member.account.id) throw new Refusal("conflict", "SOCIAL_IDENTITY_ALREADY_IN_USE");
    member.account.wechat = grant.wechat;
    return { identities: identitiesOf(member.account) };
  }),
  route("DELETE", "/api/vorn/v1/me/identities/wechat", noBody, (_asked, { account }) => {
    if (!account.phone && !account.email) throw new Refusal("conflict", "SOCIAL_LAST_SIGN_IN_METHOD");
    delete account.wechat;
    return { identities: identitiesOf(account) };
  }),

  // --- sign-ins that are still good

  route("GET", "/api/vorn/v1/me/sessions", noBody, (_asked, { cloud, account, session }) => ({
    items: cloud.tokens
      .sessionsOf(account.id)
      .toSorted((a, b) => Number(b.id === session) - Number(a.id === session) || (b.seenAt ?? 0) - (a.seenAt ?? 0))
      .map((one) => sessionItem(one, session)),
    sources: [{ source: "device", ok: true }],
  })),
  route("DELETE", "/api/vorn/v1/me/sessions/:id", noBody, ({ params }, { cloud, account, session }) => {
    const ended = cloud.tokens.revoke(account.id, (id) => id === params.id);
    if (!ended) throw new Refusal("not_found", "SESSION_NOT_FOUND");
    return revoked(ended, params.id === session);
  }),
  route("POST", "/api/vorn/v1/me/sessions/bulk/revoke-others", noBody, (_asked, { cloud, account, session }) =>
    revoked(
      cloud.tokens.revoke(account.id, (id) => id !== session),
      false,
    ),
  ),
]);

const revoked = (count: number, isOwn: boolean) => ({
  ok: true,
  revoked: count,
  jti_blocklisted: true,
  current_session_revoked: isOwn,
  partial: false,
});

const identitiesOf = ({ wechat, name }: Account) =>
  wechat ? [{ provider: "wechat", display: name, linked_at: "2026-11-02T09:30:00.000Z" }] : [];

const REFRESHED_FOR_S = 30 * 86_400;
const timeText = (seconds: number) => new Date(seconds * 1000).toISOString();

function sessionItem({ id, startedAt, seenAt = startedAt, details = {} }: Session, current: string) {
  const { device_name: label, platform, app_version, client_name: application, ip_masked, region } = details;
  return {
    id,
    source: "device",
    is_current: id === current,
    device: { ...(label && { label }), ...(platform && { platform }), ...(app_version && { app_version }) },
    ...(application && { application }),
    ip_masked: ip_masked ?? "127.0.•.•",
    ...(region && { region }),
    created_at: timeText(startedAt),
    last_active_at: timeText(seenAt),
    expires_at: timeText(seenAt + REFRESHED_FOR_S),
  };
}

function profileOf(cloud: Cloud, account: Account): Record<string, unknown> {
  const { id, username, name, email = "", phone = "", avatar } = account;
  const version = avatar && createHash("sha256").update(avatar).digest("hex").slice(0, 12);
  return {
    user_id: id,
    username,
    name,
    email,
    email_verified: email !== "",
    phone,
    avatar: avatar ? `${cloud.url()}/sim/avatars/${id}?v=${version}` : "",
  };
}

async function readPicture(body: Buffer, headers: Incoming["headers"]): Promise<string> {
  const type = headers["content-type"] ?? "";
  const form = await new Response(new Uint8Array(body), { headers: { "content-type": type } })
    .formData()
    .catch(() => undefined);
  const file = form?.get("avatar");
  if (!(file instanceof Blob) || !/^image\/(png|jpeg|webp|gif)$/.test(file.type)) {
    throw new Refusal("bad_request", "REQUEST_VALIDATION_FAILED");
  }
  if (file.size > MAX_PICTURE_BYTES) throw new Refusal("bad_request", "AVATAR_TOO_LARGE");
  return `data:${file.type};base64,${Buffer.from(await file.arrayBuffer()).toString("base64")}`;
}

export const pictures = pages([
  routesOf<Cloud>()("GET", "/sim/avatars/:id", noBody, ({ params }, cloud) => {
    const [, type, data] = /^data:([^;]+);base64,(.*)$/s.exec(cloud.accounts.byId(params.id)?.avatar ?? "") ?? [];
    if (!type || !data) return { status: 404 };
    return { status: 200, headers: { "content-type": type }, bytes: Buffer.from(data, "base64") };
  }),
]);
