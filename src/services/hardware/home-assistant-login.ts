import { isRecord } from "#shared/readers.ts";
import { type HomeLoginAnswer, parseHomeAssistantCallbackSearch } from "#shared/home-login.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { runClock } from "#src/utils/clock.ts";

const POLL_ATTEMPTS = 10;
const POLL_INTERVAL_MS = 1000;
const WINDOW_NAME = "morvane-home-assistant-authorization";
const CALLBACK_NAME = "morvane-home-assistant-callback:";
const CALLBACK_TYPE = "morvane.home_assistant.callback";
const WINDOW = "popup,width=520,height=720";
/** A browser doesn't tell when a window closes. */
const LOOK_EVERY = 500;
const MAX_VALUE = 4096;

function bounded(value: unknown, label: string): string {
  if (typeof value !== "string") throw new Error(`home_assistant_${label}_missing`);
  const text = value.trim();
  // oxlint-disable-next-line no-control-regex
  if (!text || text.length > MAX_VALUE || /[\u0000-\u001f\u007f]/.test(text))
    throw new Error(`home_assistant_${label}_invalid`);
  return text;
}

export type HomeAssistantDiscoveryCandidate = { candidate_id: string; display_name: string; origin: string };

const isCandidate = (row: unknown): row is HomeAssistantDiscoveryCandidate =>
  isRecord(row) && ["candidate_id", "display_name", "origin"].every((field) => typeof row[field] === "string");

/** Looks for Home Assistant in the device's network. The search is ended in any case. */
export async function discoverHomeAssistant(client: LocalServerClient): Promise<HomeAssistantDiscoveryCandidate[]> {
  const begun = await client.beginSmartHomeDiscovery();
  const id = bounded(isRecord(begun) ? begun["discovery_session_id"] : undefined, "discovery_session_id");
  try {
    for (let attempt = 0; attempt < POLL_ATTEMPTS; attempt++) {
      if (attempt > 0) await pause(POLL_INTERVAL_MS);
      const answer = await client.readSmartHomeDiscovery(id);
      const rows = isRecord(answer) && Array.isArray(answer["candidates"]) ? answer["candidates"] : [];
      const found = rows.slice(0, 32).filter(isCandidate);
      if (found.length) return found;
    }
    return [];
  } finally {
    void client.endSmartHomeDiscovery(id).catch(() => {});
  }
}

/** In a plain browser the page calls back into the window that it was opened in, which hands the answer over. */
async function askInPopup(address: string): Promise<HomeLoginAnswer | undefined> {
  const opened = window.open(address, WINDOW_NAME, WINDOW);
  if (!opened) throw new Error("home_assistant_popup_blocked");
  try {
    opened.name = CALLBACK_NAME + location.origin;
  } catch {
    // It is at the other page already, which has the name that it was opened with.
  }
  const { promise, resolve } = Promise.withResolvers<HomeLoginAnswer | undefined>();
  const hear = ({ origin, source, data }: MessageEvent<unknown>) => {
    if (origin !== location.origin || source !== opened || !isRecord(data) || data["type"] !== CALLBACK_TYPE) return;
    const given = Object.entries(data).filter(([name, value]) => name !== "type" && typeof value === "string");
    resolve(parseHomeAssistantCallbackSearch(new URLSearchParams(given as [string, string][]).toString()));
  };
  window.addEventListener("message", hear);
  const rest = runClock(LOOK_EVERY, () => opened.closed && resolve(undefined));
  try {
    return await promise;
  } finally {
    rest();
    window.removeEventListener("message", hear);
    opened.close();
  }
}

async function ask(address: string): Promise<HomeLoginAnswer | undefined> {
  const host = desktop()?.startHomeLogin;
  if (!host) return askInPopup(address);
  const { search } = await host(address);
  return search === undefined ? undefined : parseHomeAssistantCallbackSearch(search);
}

/**
 * Lets the user sign in to a Home Assistant, again to one whose bridge the device has, and the device take it from there.
 * Answers its bridge, or nothing where the device doesn't name it; undefined when the user has closed the page.
 */
export async function authorizeHomeAssistant(
  client: LocalServerClient,
  where: { origin: string } | { bridge: string },
): Promise<string | undefined> {
  const begun = await ("bridge" in where
    ? client.renewSmartHomeAuthorization(bounded(where.bridge, "bridge_id"))
    : client.beginSmartHomeAuthorization(bounded(where.origin, "origin")));
  const start = isRecord(begun) ? begun : {};
  const id = bounded(start["authorization_session_id"], "authorization_session_id");
  const address = URL.parse(bounded(start["authorize_url"], "authorize_url"));
  if (!address || !/^https?:$/.test(address.protocol)) throw new Error("home_assistant_authorize_url_invalid");
  const state = bounded(address.searchParams.get("state") ?? undefined, "state");
  const answer = await ask(address.href);
  if (!answer) return undefined;
  if (answer.state !== state) throw new Error("home_assistant_callback_not_pending");
  if (answer.error?.trim()) throw new Error("home_assistant_authorization_denied");
  await client.answerSmartHomeAuthorization(id, { code: bounded(answer.code, "code"), state });
  for (let attempt = 0; attempt < POLL_ATTEMPTS; attempt++) {
    if (attempt > 0) await pause(POLL_INTERVAL_MS);
    const now = await client.readSmartHomeAuthorization(id);
    const { status, bridge_id } = isRecord(now) ? now : {};
    if (status === "authorized") return bridge_id == null ? "" : bounded(bridge_id, "bridge_id");
    if (["cancelled", "expired", "failed", "needs_input"].includes(String(status)))
      throw new Error(`home_assistant_authorization_${String(status)}`);
  }
  throw new Error("home_assistant_authorization_pending");
}

/** Hands the answer to the window that opened this one, and to no page of others. It closes in any case. */
export function reportHomeAssistantCallback(): void {
  const answer = parseHomeAssistantCallbackSearch(location.search);
  const target = window.name.startsWith(CALLBACK_NAME) ? window.name.slice(CALLBACK_NAME.length) : "";
  history.replaceState(null, "", location.pathname);
  if (answer && target === location.origin)
    (window.opener as Window | null)?.postMessage({ type: CALLBACK_TYPE, ...answer }, target);
  setTimeout(() => window.close(), 250);
}
