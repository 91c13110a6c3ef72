import { SIGNING_REFUSALS } from "#shared/cloud-protocol.ts";
import { anything, isRecord, readJson, text } from "#shared/readers.ts";
import { getAiAccessToken, withAiToken } from "#src/services/account/index.ts";
import { asJson, qcapFetch } from "#src/utils/qcap/index.ts";

export const BILLING = "/api/vorn/v1/cloud";
const TIME_LIMIT_MS = 20_000;

export type TokenGetter = () => Promise<string | undefined>;
export type BillingAnswer = { status: number; ok: boolean; body: string; json: unknown };

/** The cloud refused a billing request, or answered something unreadable. The message is for logs. */
export class BillingError extends Error {
  override readonly name = "BillingError";
  readonly status: number;
  /** An earlier copy of the request may have been carried out. */
  readonly mayHaveRun: boolean;

  constructor(message: string, { status, json }: Pick<BillingAnswer, "status" | "json">) {
    super(message);
    this.status = status;
    this.mayHaveRun = isRecord(json) && json["reason"] === SIGNING_REFUSALS.replay;
  }
}

type Asked = {
  query?: Record<string, string | undefined>;
  body?: Record<string, unknown>;
  getAccessToken?: TokenGetter;
  signal?: AbortSignal | undefined;
};

/** Asks as the signed-in account. A request that changes something is sent once: it may cost money. */
export async function askBilling(method: "GET" | "POST", path: string, asked: Asked = {}): Promise<BillingAnswer> {
  const { query, body, getAccessToken = getAiAccessToken } = asked;
  const limit = AbortSignal.timeout(TIME_LIMIT_MS);
  const signal = asked.signal ? AbortSignal.any([asked.signal, limit]) : limit;
  const response = await withAiToken(getAccessToken, signal, (headers) =>
    qcapFetch(method, path, {
      ...(body ? asJson({ body, headers }) : { headers }),
      ...(query && { query }),
      signal,
    }),
  );
  const answer = await response.text();
  return { status: response.status, ok: response.ok, body: answer, json: readJson(answer, anything) };
}

/** What a refusal says of itself. */
export function cloudErrorDetail({ json, body }: Pick<BillingAnswer, "json" | "body">): string {
  const said = isRecord(json) ? (text(300)(json["error"]) ?? text(300)(json["message"])) : undefined;
  return said ?? body.slice(0, 200);
}

export const refusedAt = (path: string, answer: BillingAnswer, detail = cloudErrorDetail(answer)): BillingError =>
  new BillingError(`${path} ${answer.status}: ${detail}`, answer);
