import { BROWSER_ACTIONS, type BrowserAction, isBrowserHostPartition, SESSION_PREFIX } from "#shared/pc-node.ts";
import { isOneOf, isRecord, type Reader } from "#shared/readers.ts";

const LONGEST_COMMAND = 1_048_576;

export type BrowserCommand = {
  id: string;
  action: BrowserAction;
  session_id: string;
  deadline_ms: number;
  params: Record<string, unknown>;
};

export const isSessionId = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 512 && value.startsWith(SESSION_PREFIX);

export function parseBrowserHostCommand(value: unknown, now: number): BrowserCommand {
  if (!isRecord(value) || JSON.stringify(value).length > LONGEST_COMMAND)
    throw new Error("invalid browser host command");
  const { type, v, action, id, session_id, deadline_ms, params } = value;
  if (type !== "command" || v !== 1 || !isOneOf(BROWSER_ACTIONS, action))
    throw new Error("unsupported browser host command");
  const isScoped = typeof id === "string" && id !== "" && id.length <= 128 && isSessionId(session_id);
  if (!isScoped || !Number.isSafeInteger(deadline_ms) || (deadline_ms as number) <= now)
    throw new Error("expired or unscoped browser host command");
  if (params !== undefined && !isRecord(params)) throw new Error("invalid browser host params");
  return { id, action, session_id, deadline_ms: deadline_ms as number, params: params ?? {} };
}

const readerWith =
  <T>(message: string, read: Reader<T>) =>
  (value: unknown): T => {
    const result = read(value);
    if (result === undefined) throw new Error(message);
    return result;
  };

export const parseGuestCreation = readerWith("invalid browser guest creation request", (value) => {
  if (!isRecord(value) || !isSessionId(value["session_id"]) || !isBrowserHostPartition(value["partition"]))
    return undefined;
  return { session_id: value["session_id"], partition: value["partition"] };
});

export const parseGuestRegistration = readerWith("invalid browser guest registration", (value) => {
  if (!isRecord(value) || !isSessionId(value["session_id"])) return undefined;
  const { creation_id, web_contents_id, session_id } = value;
  const isKnown = typeof creation_id === "string" && /^[0-9a-f]{32}$/.test(creation_id);
  if (!isKnown || !Number.isSafeInteger(web_contents_id) || (web_contents_id as number) <= 0) return undefined;
  return { creation_id, session_id, web_contents_id: web_contents_id as number };
});

export const parseProfileConfiguration = readerWith("invalid browser host profile configuration", (value) => {
  if (!isRecord(value)) return undefined;
  const { partition } = value;
  return partition === null || isBrowserHostPartition(partition) ? { partition } : undefined;
});
