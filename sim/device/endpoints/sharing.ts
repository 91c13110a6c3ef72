import { flag, oneOf, or, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { shareOf } from "../dav/share.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

const DAV = "/api/v1/dav";
const tunnel = rememberedFor("dav tunnel", () => ({ enabled: false, running: false }));
const levels = rememberedFor("data access", () => new Map<string, "off" | "read" | "write">());

const stateOf = (device: Device) => {
  const { enabled } = shareOf(device).state;
  return { enabled, running: enabled };
};

/** What an agent may do in the notes of a vault that works here; undefined while none does. */
export function notesFor(device: Device, agent: string): "off" | "read" | "write" | undefined {
  const { enabled, credentials } = shareOf(device).state;
  const isUsed = enabled && credentials.some(({ last_used_at: at }) => at > 0);
  return isUsed ? (levels(device).get(`${agent} obsidian`) ?? "off") : undefined;
}

/** Files that other programs may reach, and what agents may see of them. */
export const sharingEndpoints: Endpoint[] = [
  endpoint("GET", `${DAV}/state`, noBody, (_, device) => ok(stateOf(device))),
  endpoint(
    "PUT",
    `${DAV}/state`,
    record({ enabled: flag, only_if_not_user_disabled: or(flag, false) }),
    ({ body: { enabled, only_if_not_user_disabled } }, device) => {
      shareOf(device).switch(enabled, only_if_not_user_disabled);
      return ok(stateOf(device));
    },
  ),
  endpoint("GET", `${DAV}/credentials`, noBody, (_, device) =>
    ok({ credentials: shareOf(device).state.credentials.map(({ hash: _secret, ...shown }) => shown) }),
  ),
  endpoint(
    "POST",
    `${DAV}/credentials`,
    record({ label: text(200), password: or(text(200), ""), purpose: or(text(64), "") }),
    ({ body: { label, password, purpose } }, device) =>
      ok({ ...shareOf(device).addCredential(label, purpose, password), label, username: "robin" }),
  ),
  endpoint("DELETE", `${DAV}/credentials/:id`, noBody, ({ params }, device) =>
    shareOf(device).revoke(Number(params.id)) ? ok() : notFound("no such credential"),
  ),
  endpoint("GET", `${DAV}/tunnel`, noBody, (_, device) => ok(tunnel(device))),
  endpoint("PUT", `${DAV}/tunnel`, record({ enabled: flag }), ({ body: { enabled } }, device) =>
    ok(Object.assign(tunnel(device), { enabled, running: enabled })),
  ),
  endpoint("GET", "/api/v1/agent/agents/:agent/data-access", noBody, ({ params, query }, device) =>
    ok({ level: levels(device).get(`${params.agent} ${query.get("source")}`) ?? "off" }),
  ),
  endpoint(
    "PUT",
    "/api/v1/agent/agents/:agent/data-access",
    record({ source: text(64), level: oneOf("off", "read", "write") }),
    ({ params, body }, device) => {
      levels(device).set(`${params.agent} ${body.source}`, body.level);
      return ok({ level: body.level });
    },
  ),
];
