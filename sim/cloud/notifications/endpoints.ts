import { flag, list, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { rentNotice } from "../cloud-hosts/endpoints.ts";
import { cloudApiEnvelope, Refusal } from "../envelopes.ts";
import { bearerOfAnyFamily, family } from "../families.ts";

const BASE = "/v1/api/notifications";
const MOST_ON_A_PAGE = 100;
const preferences = record({
  items: list(record({ category: text(64), channel: text(64), kind: optional(text(128)), enabled: flag })),
});

export const notifications = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", BASE, noBody, ({ query }, { cloud, account }) => {
    const number = (name: string, fallback: number) => Number(query.get(name) ?? fallback) || fallback;
    const category = query.get("category");
    const found = cloud.notices
      .of(account.id)
      .items.filter((one) => !category || one["category"] === category)
      .filter((one) => query.get("pending") !== "true" || one["read_at"] === null);
    const [limit, offset] = [Math.min(number("limit", 20), MOST_ON_A_PAGE), number("offset", 0)];
    return { items: found.slice(offset, offset + limit), total: found.length, limit, offset };
  }),
  route("GET", `${BASE}/counts`, noBody, (_asked, { cloud, account }) => {
    const { items } = cloud.notices.of(account.id);
    const unread = items.filter((one) => one["read_at"] === null).length;
    return { unread_count: unread, pending_count: unread, total_count: items.length };
  }),
  route("GET", `${BASE}/preferences`, noBody, (_asked, { cloud, account }) => ({
    items: cloud.notices.of(account.id).preferences,
  })),
  route("PUT", `${BASE}/preferences`, preferences, ({ body }, { cloud, account }) => {
    cloud.notices.prefer(account.id, body.items);
    return { items: cloud.notices.of(account.id).preferences };
  }),
  route("POST", `${BASE}/read-all`, noBody, (_asked, { cloud, account }) => {
    cloud.notices.read(account.id);
    return {};
  }),
  route("GET", `${BASE}/:id`, noBody, ({ params }, { cloud, account }) => {
    const isIt = (one: Record<string, unknown>) => one["id"] === params.id;
    const found = rentNotice(cloud, account.id, params.id) ?? cloud.notices.of(account.id).items.find(isIt);
    if (!found) throw new Refusal("not_found", "NOTIFICATION_NOT_FOUND");
    return found;
  }),
  route("POST", `${BASE}/:id/read`, noBody, ({ params }, { cloud, account }) => {
    if (!cloud.notices.read(account.id, params.id)) throw new Refusal("not_found", "NOTIFICATION_NOT_FOUND");
    return {};
  }),
  route("DELETE", `${BASE}/:id`, noBody, ({ params }, { cloud, account }) => {
    if (!cloud.notices.delete(account.id, params.id)) throw new Refusal("not_found", "NOTIFICATION_NOT_FOUND");
    return {};
  }),
]);
