import { filledText, isRecord, list, mapped, optional, type ReadBy, record, text } from "#shared/readers.ts";
import { desktop } from "#src/utils/desktop.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { isApiError, request } from "./cloud-request.ts";

/** The cloud of this region keeps no list of sign-ins; account pages then show none. */
export class LoginRecordsUnsupportedError extends Error {
  override readonly name = "LoginRecordsUnsupportedError";
}

const RECORDS = "/v1/api/auth/login-records";

type LoginClient = {
  app_version?: string;
  client_name: string;
  client_type: "web";
  device_name: string;
  platform: string;
};
export type LoginRecord = Partial<Omit<LoginClient, "client_type">> & {
  result?: string;
  login_method?: string;
  client_type?: string;
  region?: string;
  failure_reason?: string;
};

const wholeWithin = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Math.trunc(value) || least));

const word = optional(mapped(text(400), (given) => given.trim() || undefined));
const listedLogin = record({
  id: filledText(200),
  result: word,
  login_method: word,
  device_name: word,
  device_model: word,
  client_type: word,
  client_name: word,
  platform: word,
  ip_masked: word,
  region: word,
  failure_reason: word,
  created_at: word,
});
/** A sign-in, or the try of one, as the cloud has noted it. */
export type ListedLogin = ReadBy<typeof listedLogin>;

/** Sign-ins of the last `days`, the newest `limit` of them. */
export async function listLoginRecords({ days = 30, limit = 50 } = {}): Promise<ListedLogin[]> {
  const query = `days=${wholeWithin(days, 1, 180)}&limit=${wholeWithin(limit, 1, 100)}`;
  try {
    const { data } = await request(`${RECORDS}?${query}`);
    return list(listedLogin)(isRecord(data) ? data["records"] : undefined) ?? [];
  } catch (error) {
    if (isApiError(error) && error.status === 404) throw new LoginRecordsUnsupportedError();
    throw error;
  }
}

export async function ingestLoginRecord(login: LoginRecord): Promise<unknown> {
  const body = {
    result: "success",
    login_method: "password",
    region: getRegion(),
    ...(await buildLoginRecordClientMetadata()),
    ...login,
  };
  const { data } = await request(`${RECORDS}/ingest`, { method: "POST", body, markSessionExpiredOn401: false });
  return isRecord(data) ? data["record"] : undefined;
}

const systems = {
  darwin: { platform: "macos", name: "macOS" },
  win32: { platform: "windows", name: "Windows" },
  linux: { platform: "linux", name: "Linux" },
} as const;

export async function buildLoginRecordClientMetadata(): Promise<LoginClient> {
  const host = desktop();
  if (!host?.platform) {
    return { client_name: "Morvane Web", client_type: "web", device_name: browserDeviceName(), platform: "web" };
  }
  const { platform, name } = systems[host.platform];
  const client = `Morvane Tolv on ${name}`;
  const version = await host.getVersion?.().catch(() => undefined);
  return {
    ...(version && { app_version: version }),
    client_name: client,
    client_type: "web",
    device_name: client,
    platform,
  };
}

const browserSystems = { macOS: /macintosh|mac os x/i, Windows: /windows/i, Linux: /linux/i };

export function browserDeviceName(): string {
  const userAgent = globalThis.navigator?.userAgent ?? "";
  const system = Object.entries(browserSystems).find(([, pattern]) => pattern.test(userAgent))?.[0];
  return system ? `Morvane Web on ${system}` : "Morvane Web";
}
