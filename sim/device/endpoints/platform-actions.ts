import { oneOf, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { decideAction, openActions, platformActionsOf } from "../apps/platform-actions.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";

const BASE = "/api/v1/apps/admin/platform-actions";
const STATUS: Record<string, number> = { not_found: 404, always_not_allowed: 422 };

/** What apps want to do in the owner's name, and what they may do for always. */
export const platformActionEndpoints: Endpoint[] = [
  endpoint("GET", `${BASE}/pending`, noBody, ({ query }, device) => {
    const app = query.get("app");
    const open = openActions(device).filter((one) => app === null || one.app === app);
    return ok({
      pending: open.map(({ created, expires, minutes: _minutes, ...one }) => ({
        ...one,
        request_id: `r-${one.id}`,
        created_at: new Date(created).toISOString(),
        expires_at: new Date(expires).toISOString(),
      })),
    });
  }),
  endpoint(
    "POST",
    `${BASE}/pending/:id/decide`,
    record({ decision: oneOf("allow_once", "always", "deny") }),
    ({ params, body }, device) => {
      const refused = decideAction(device, params.id, body.decision);
      if (refused === undefined) return ok();
      return refusal(STATUS[refused] ?? 409, refused, { type: "platform_action", reason: refused });
    },
  ),
  endpoint("GET", `${BASE}/grants`, noBody, (_, device) =>
    ok({
      grants: platformActionsOf(device).grants.map(({ created, ...grant }) => ({
        ...grant,
        created_at: new Date(created).toISOString(),
      })),
    }),
  ),
  endpoint("DELETE", `${BASE}/grants/:id`, noBody, ({ params }, device) => {
    const { grants } = platformActionsOf(device);
    const at = grants.findIndex(({ id }) => id === params.id);
    if (at < 0) return notFound("no such grant");
    grants.splice(at, 1);
    return ok();
  }),
];
