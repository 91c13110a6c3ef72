import { create } from "zustand";
import { snKey } from "#shared/device-serial.ts";
import { isRecord } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isOnboardingApiUnsupportedError } from "#src/services/local-server/domains/onboarding.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** Whether the user wants their days kept on a device. The device remembers it, on whichever computer they were asked. */
export type DailyTraceResult = "enabled" | "skipped";
export type DailyTraceRemoteState =
  | { kind: "loading" | "saving" | "unsupported" | "error" }
  /** Null before the first answer; "unknown" for an answer that only newer ones understand. */
  | { kind: "ready"; result: DailyTraceResult | "unknown" | null };
type Results = Readonly<Record<string, DailyTraceResult>>;

const KEY = STORAGE_KEYS.dailyTraceOnboarding;
const MAX_RESULTS = 50;
const isResult = (value: unknown): value is DailyTraceResult => value === "enabled" || value === "skipped";

/**
 * Empty when one of them is missing; then nothing is read, written or asked. Results outlive the sign-out, after which
 * nothing may tell the device's number.
 */
export const dailyTraceOnboardingKey = (accountId = "", deviceSn = ""): string =>
  accountId && deviceSn ? shortHash(`${accountId} ${snKey(deviceSn)}`) : "";

/** What this computer knows; null when its storage can't be used. */
export function readResults(): Results | null {
  try {
    const stored = storage.readObject(KEY);
    if (stored.kind === "corrupt") storage.delete(KEY);
    if (stored.kind !== "ok" || !isRecord(stored.value)) return {};
    const results = Object.entries(stored.value).filter((entry): entry is [string, DailyTraceResult] =>
      isResult(entry[1]),
    );
    // Earlier versions wrote account and device themselves.
    const isPlain = (key: string) => key.includes(" ");
    const hidden = Object.fromEntries(results.map(([key, result]) => [isPlain(key) ? shortHash(key) : key, result]));
    if (results.some(([key]) => isPlain(key))) storage.keep(KEY, hidden);
    return hidden;
  } catch (error) {
    console.warn("[daily-trace-onboarding] cache unavailable", error);
    return null;
  }
}

export function withLocal(results: Results, key: string, result: DailyTraceResult): Results {
  if (results[key] === result) return results;
  const cached = readResults();
  const { [key]: _, ...others } = { ...results, ...cached };
  const next = Object.fromEntries([...Object.entries(others), [key, result] as const].slice(-MAX_RESULTS));
  if (cached && !storage.keep(KEY, next)) console.warn("[daily-trace-onboarding] persist failed");
  return next;
}

type DailyTraceStore = {
  results: Results;
  remote: Readonly<Record<string, DailyTraceRemoteState>>;
  /** Takes over what other windows have learnt. */
  refreshLocal: () => void;
  /** Settles when it is known what the device says, or that it says nothing. */
  load: (client: LocalServerClient, accountId: string, deviceSn: string) => Promise<void>;
  /** Keeps an answer here at once, and then on the device. */
  record: (
    client: LocalServerClient | null,
    accountId: string,
    deviceSn: string,
    result: DailyTraceResult,
  ) => Promise<void>;
};

const failed = (error: unknown): DailyTraceRemoteState => ({
  kind: isOnboardingApiUnsupportedError(error) ? "unsupported" : "error",
});

export const useDailyTraceOnboardingStore = create<DailyTraceStore>((set, get) => {
  const put = (key: string, state: DailyTraceRemoteState) =>
    set(({ remote }) => ({ remote: { ...remote, [key]: state } }));
  /** A later question or answer has taken its place otherwise. */
  const settle = (key: string, began: DailyTraceRemoteState, state: DailyTraceRemoteState) => {
    if (get().remote[key] === began) put(key, state);
  };
  const keep = (key: string, result: DailyTraceResult) =>
    set(({ results }) => ({ results: withLocal(results, key, result) }));

  return {
    results: readResults() ?? {},
    remote: {},
    refreshLocal() {
      const cached = readResults();
      const { results } = get();
      if (cached && Object.entries(cached).some(([key, result]) => results[key] !== result))
        set({ results: { ...results, ...cached } });
    },
    async load(client, accountId, deviceSn) {
      const key = dailyTraceOnboardingKey(accountId, deviceSn);
      const before = get().remote[key];
      const isSettled = before?.kind === "ready" && before.result !== null;
      if (!key || isSettled || (before && ["loading", "saving", "unsupported"].includes(before.kind))) return;
      const loading: DailyTraceRemoteState = { kind: "loading" };
      const { isOver } = standingNow();
      put(key, loading);
      try {
        const { result } = await client.getOnboardingDailyTrace();
        if (get().remote[key] !== loading) return;
        if (isOver()) return put(key, { kind: "error" });
        const cached = get().results[key];
        // An older answer that the device has never heard.
        if (result === null && cached) return await get().record(client, accountId, deviceSn, cached);
        if (isResult(result)) keep(key, result);
        put(key, { kind: "ready", result });
      } catch (error) {
        settle(key, loading, failed(error));
      }
      return undefined;
    },
    async record(client, accountId, deviceSn, result) {
      const key = dailyTraceOnboardingKey(accountId, deviceSn);
      if (!key) return;
      keep(key, result);
      if (!client) return put(key, { kind: "error" });
      const saving: DailyTraceRemoteState = { kind: "saving" };
      put(key, saving);
      const state = await client
        .putOnboardingDailyTrace(result)
        .then((answer): DailyTraceRemoteState =>
          answer.result === null ? { kind: "error" } : { kind: "ready", result: answer.result },
        )
        .catch(failed);
      settle(key, saving, state);
      return undefined;
    },
  };
});

/** The device's own answer counts, and else what this computer remembers. */
export function effectiveDailyTraceResult(key: string): DailyTraceResult | "unknown" | undefined {
  const { remote, results } = useDailyTraceOnboardingStore.getState();
  const state = remote[key];
  return (state?.kind === "ready" ? state.result : null) ?? results[key];
}

/** Whether the user was never asked about this device. One that can't be read isn't asked about. */
export async function isDailyTraceDue(client: LocalServerClient, accountId: string): Promise<boolean> {
  const { refreshLocal, load } = useDailyTraceOnboardingStore.getState();
  const key = dailyTraceOnboardingKey(accountId, client.deviceSn);
  refreshLocal();
  await load(client, accountId, client.deviceSn);
  const state = useDailyTraceOnboardingStore.getState().remote[key];
  return Boolean(key) && state?.kind !== "error" && state?.kind !== "loading" && !effectiveDailyTraceResult(key);
}
