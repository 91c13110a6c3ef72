import { recordCapturedClientLog, captureClientLogScope, setClientLogScope } from "#src/services/client-log/index.ts";
import {
  clientLogSnapshot,
  flushClientLog,
  forgetOtherLogs,
  writeClientLog,
} from "#src/services/client-log/stored-log.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

const log = {
  signIn(sub: string): void {
    const token = `e30.${btoa(JSON.stringify({ sub }))}.`;
    tokenStorage.setTokens(token, "refresh", "", 3600, { resetUserMetadata: true });
  },
  owner: () => tokenStorage.getUserSub(),
  work(ownerId: string): void {
    setClientLogScope({ ownerId, deviceSn: "SN" });
  },
  /** Nothing of it is written before its time. */
  note(duration_ms: number): void {
    recordCapturedClientLog(captureClientLogScope(), "info", "http", "request.completed", { duration_ms });
  },
  /** Writes as if there were a pause after each request. */
  async write(from: number, count: number): Promise<void> {
    for (let at = from; at < from + count; at++) {
      log.note(at);
      await flushClientLog();
    }
  },
  /** The length of each noted request. */
  async read(): Promise<number[]> {
    const { entries } = await clientLogSnapshot({ ownerId: "u1", deviceSn: "SN" });
    return entries.map(({ data }) => Number(data?.duration_ms)).toSorted((a, b) => a - b);
  },
  signOut(): void {
    tokenStorage.clear();
    forgetOtherLogs();
  },
  /** Every window does this as soon as it hears of the sign-out. */
  forget: forgetOtherLogs,
};

declare global {
  /** What tests call in the pages that run this module. */
  var clientLog: typeof log;
}
writeClientLog();
globalThis.clientLog = log;
