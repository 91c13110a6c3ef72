import { filledText, isRecord, optional, record } from "#shared/readers.ts";
import { SessionBoundaryError, regionFacts } from "#src/utils/session/index.ts";
import { vornAuthedQcapJSON } from "../gateway-calls.ts";

const IDENTITIES = "/api/vorn/v1/me/identities";
const LIMIT_MS = 30_000;

const identity = record({
  provider: filledText(100),
  display: optional(filledText(200)),
  name: optional(filledText(200)),
  linkedAt: optional(filledText(64), "linked_at"),
  boundAt: optional(filledText(64), "bound_at"),
});
export type WechatIdentity = { provider: "wechat"; display?: string; linkedAt?: string };

/** Null only where a list that can be read proves that there is none. */
export function parseWechatIdentity(answer: unknown): WechatIdentity | null {
  const { identities, items } = isRecord(answer) ? answer : {};
  const rows = Array.isArray(answer) ? answer : (identities ?? items);
  const read = Array.isArray(rows) ? rows.map(identity) : [undefined];
  if (read.includes(undefined)) throw new Error("Invalid social identities response");
  const found = read.find((one) => one?.provider === "wechat");
  if (!found) return null;
  const { display = found.name, linkedAt = found.boundAt } = found;
  return { provider: "wechat", ...(display && { display }), ...(linkedAt && { linkedAt }) };
}

/** Only one region knows WeChat. */
async function ask(method: string, path = "", body?: Record<string, unknown>): Promise<unknown> {
  if (regionFacts().socialAccounts !== "wechat") throw new SessionBoundaryError();
  const signal = AbortSignal.timeout(LIMIT_MS);
  const answer = await vornAuthedQcapJSON(method, IDENTITIES + path, { signal, ...(body && { body }) });
  if (regionFacts().socialAccounts !== "wechat") throw new SessionBoundaryError();
  return answer;
}

export const readWechatIdentity = async (): Promise<WechatIdentity | null> => parseWechatIdentity(await ask("GET"));
/** With the code of WeChat's own page. */
export const linkWechatIdentity = (code: string): Promise<unknown> => ask("POST", "/wechat", { code });
export const unlinkWechatIdentity = (): Promise<unknown> => ask("DELETE", "/wechat");
