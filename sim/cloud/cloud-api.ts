import { randomUUID } from "node:crypto";
import { noBody } from "../http/routes.ts";
import { cloudApiEnvelope } from "./envelopes.ts";
import { bearerOfAnyFamily, family } from "./families.ts";
import { loginDetails } from "./state.ts";

const MAX_LOGIN_RECORDS = 1000;

export const cloudApi = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", "/v1/api/auth/login-records", noBody, ({ query }, { cloud, account }) => {
    const since = cloud.now() - bounded(query.get("days"), 30, 180) * 86_400;
    const records = cloud.state.loginRecords
      .filter(({ owner, createdAt }) => owner === account.id && createdAt >= since)
      .slice(-bounded(query.get("limit"), 50, 100))
      .map(({ id, createdAt, details }) => ({ ...details, id, created_at: new Date(createdAt * 1000).toISOString() }));
    return { records: records.toReversed() };
  }),
  route("POST", "/v1/api/auth/login-records/ingest", loginDetails, ({ body }, { cloud, account, session }) => {
    const details = { ip_masked: "127.0.•.•", ...body };
    cloud.tokens.describe(session, details);
    const entry = { id: randomUUID(), owner: account.id, createdAt: cloud.now(), details };
    cloud.state.loginRecords = [...cloud.state.loginRecords, entry].slice(-MAX_LOGIN_RECORDS);
    return { record: { ...details, id: entry.id, created_at: new Date(entry.createdAt * 1000).toISOString() } };
  }),
]);

function bounded(value: string | null, fallback: number, most: number): number {
  const number = Number(value ?? fallback);
  return Number.isSafeInteger(number) ? Math.min(Math.max(number, 1), most) : fallback;
}
