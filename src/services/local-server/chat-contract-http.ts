import { CHAT_CONTRACT_HEADER, CHAT_CONTRACT_VERSION, SERVER_CONTRACT_HEADER } from "#shared/chat-protocol.ts";
import { isRead } from "#shared/local-http.ts";
import { isRecord } from "#shared/readers.ts";
import { CONTRACT_MISMATCH } from "./answer.ts";
import { isContractMismatchActive, useContractMismatchStore } from "./contract-mismatch.ts";

const CONTRACT_READS = [
  /^\/api\/v1\/chat\/sessions$/,
  /^\/api\/v1\/chat\/agents\/[^/]+\/sessions(\/[^/]+(\/history|\/turns\/[^/]+\/activities)?)?$/,
  /^\/api\/v1\/chat\/agents\/[^/]+\/produced-files$/,
  /^\/api\/v1\/file\/(view|thumbnail)$/,
];
const CONTRACT_WRITES = [
  /^\/api\/v1\/chat\//,
  /^\/api\/v1\/connectors\/chat\/agents\/[^/]+\/sessions\/[^/]+\/(settings|hardware-settings)$/,
  /^\/api\/v1\/agents\/[^/]+\/goal\/control$/,
];

const matches = (patterns: RegExp[], path: string) => {
  const [bare = ""] = path.split("?");
  return patterns.some((pattern) => pattern.test(bare));
};

export const isChatContractRead = (path: string, method: string): boolean =>
  method.toUpperCase() === "GET" && matches(CONTRACT_READS, path);

const contractHeader = (version: number) => ({ [CHAT_CONTRACT_HEADER]: String(version) });

/** What a request adds that belongs to the chat contract. */
export function chatContractRequestHeaders(path: string, method: string): Record<string, string> {
  const isBound = isRead(method.toUpperCase()) ? isChatContractRead(path, method) : matches(CONTRACT_WRITES, path);
  return isBound ? contractHeader(CHAT_CONTRACT_VERSION) : {};
}

/** Writes what the device's answer says of its version, if the session in which it was asked still stands. */
export type ContractCommit = (write: () => void) => boolean;

/** What was read is used all the same; only writing has to wait for another version. */
export function observeReadContract(headers: Record<string, string>, method: string, commit: ContractCommit): void {
  const sent = headers[SERVER_CONTRACT_HEADER]?.trim();
  if (!isRead(method) || !sent) return;
  const digits = /^\d+$/.test(sent) ? Number(sent) : 0;
  const version = Number.isSafeInteger(digits) ? digits : 0;
  if (version !== CHAT_CONTRACT_VERSION || isContractMismatchActive())
    commit(() => useContractMismatchStore.getState().noteServerCapabilities(version));
}

/**
 * A read that was refused for its version is repeated once in the device's own, so that conversations stay readable.
 * Undefined when there is nothing to repeat.
 */
export function readContractRetry(
  refusal: unknown,
  path: string,
  method: string,
  commit: ContractCommit,
): Record<string, string> | undefined {
  if (!isChatContractRead(path, method) || !isRecord(refusal) || refusal["code"] !== CONTRACT_MISMATCH)
    return undefined;
  const store = useContractMismatchStore.getState();
  const version = refusal["server_contract_version"] ?? store.lastServerContractVersion;
  if (!Number.isSafeInteger(version) || (version as number) < 0) return undefined;
  return commit(() => store.reportMismatch(version as number)) ? contractHeader(version as number) : undefined;
}
