import { decodedPart } from "#shared/decoded-part.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { anything, from, isRecord, optional, type Reader, readJson, record, text } from "#shared/readers.ts";
import { ourAddress } from "#shared/unconfirmed.ts";
import type { PageRequest } from "../device/watched-request.ts";

type Read = { reservationId: string; sessionId: string };
export type CleanupRequest = { channel: string; /** The whole authorization. */ token: string } & (
  | { kind: "reserve"; conversationId: string; agentId: string; holderToken: string }
  | ({ kind: "release"; conversationId: string } & Pick<Read, "reservationId">)
  | ({ kind: "start" } & Partial<Pick<Read, "reservationId">>)
  | ({ kind: "poll" } & Pick<Read, "sessionId">)
  | ({ kind: "cancel" } & Pick<Read, "sessionId">)
);
export type Reserve = CleanupRequest & { kind: "reserve" };

export const RESERVATION_PATH = "/api/v1/channel/chat-reservation";
const ONBOARDING_PATH = /^\/api\/v1\/channel\/([^/]+)\/onboarding\/(start|poll|cancel)$/;
/** As one word: whatever else stands in it would be sent again later. */
const BEARER = /^Bearer [^\r\n]+$/;
const LONGEST_BEARER = 4096;

const chat = { channel: from("kind", text()), conversationId: from("conversation_id", text()) };
const session = record({ sessionId: from("session_id", text()) });
const readers = {
  POST: record({ ...chat, agentId: from("agent_id", text()), holderToken: from("holder_token", text()) }),
  DELETE: record({ ...chat, reservationId: from("reservation_id", text()) }),
  start: record({ reservationId: optional(text(), "reservation_id") }),
  poll: session,
  cancel: session,
};

/** Reads a request that reserves a chat for a channel or sets a channel up, or ends one of both; undefined for others. */
export function cleanupRequestFromInput({ method, path, headers, body }: PageRequest): CleanupRequest | undefined {
  const [plain = ""] = ourAddress(path).split("?");
  const [, encodedChannel, action] = ONBOARDING_PATH.exec(plain) ?? [];
  if (!encodedChannel && plain !== RESERVATION_PATH) return undefined;
  const token = headers["authorization"] ?? "";
  if (!BEARER.test(token) || token.length > LONGEST_BEARER) return undefined;
  const given = body === undefined ? {} : readJson(body, anything);
  if (!encodedChannel) {
    const read = method === "POST" ? readers.POST(given) : undefined;
    if (read) return { kind: "reserve", token, ...read };
    const released = method === "DELETE" ? readers.DELETE(given) : undefined;
    return released && { kind: "release", token, ...released };
  }
  const channel = decodedPart(encodedChannel);
  const kind = action as "start" | "poll" | "cancel";
  const read =
    method === "POST" && isRecord(given) ? (readers[kind] as Reader<Pick<Read, "sessionId">>)(given) : undefined;
  return channel && read ? { kind, channel, token, ...read } : undefined;
}

const FILMS = /^\/api\/v1\/file\/play\/(hls|close)$/;

/** Which film a device makes anew for a page, or doesn't any more; undefined for all other paths. */
export function filmIn(path: string): { name: string; ends: boolean; closePath: string } | undefined {
  const [plain = "", query = ""] = ourAddress(path).split("?");
  const [, step] = FILMS.exec(plain) ?? [];
  const asked = new URLSearchParams(query);
  const name = `${asked.get("uni_key") ?? ""} ${asked.get("path") ?? ""}`;
  return step ? { name, ends: step === "close", closePath: `/api/v1/file/play/close?${query}` } : undefined;
}

/** The device has done it. */
export function cleanupResponseSucceeded(result: LocalHttpResult): boolean {
  if (!result.ok || result.status < 200 || result.status > 299) return false;
  if (!result.body) return true;
  const answer = readJson(result.body, anything);
  return isRecord(answer) && (answer["code"] === undefined || answer["code"] === 200);
}

/** Asking again wouldn't change the answer. */
export const isTerminal = (result: LocalHttpResult): boolean =>
  result.ok && result.status >= 400 && result.status < 500 && ![408, 425, 429].includes(result.status);
