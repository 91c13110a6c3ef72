import { optional, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../http/routes.ts";
import type { Incoming } from "../http/serve.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, pages, signedDeviceBearer } from "./families.ts";
import type { Account } from "./state.ts";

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
  route("POST", "/api/vorn/v1/me/sessions/bulk/revoke-others", noBody, (_asked, { cloud, account, session }) => ({
    ok: true,
    revoked: cloud.tokens.revoke(account.id, (id) => id !== session),
    jti_blocklisted: true,
    current_session_revoked: false,
    partial: false,
  })),
]);

function profileOf(cloud: Cloud, account: Account): Record<string, unknown> {
  const { id, username, name, email = "", phone = "", avatar } = account;
  const version = avatar?.length.toString(36);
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
