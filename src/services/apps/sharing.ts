import { isRecord } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

export const SHARE_DAYS = [1, 7, 30] as const;
export type ShareDays = (typeof SHARE_DAYS)[number];

export type AppShare = {
  id: string;
  path: string;
  linkPath?: string;
  expiresAt: string;
  status: "active" | "expired" | "revoked" | "unknown";
};
export type AppSharing = { supported: boolean; risks: string[]; share?: AppShare };

const ID = /^[A-Za-z0-9_-]{20,256}$/;
const STATUS = ["active", "expired", "revoked"] as const;

export function parseAppSharing(value: unknown): AppSharing {
  if (!isRecord(value)) throw new Error("invalid application sharing response");
  const { supported, permission, risks, share } = value;
  const sharing: AppSharing = {
    supported: supported === true && permission === "app",
    risks: Array.isArray(risks) ? risks.filter((risk) => typeof risk === "string").slice(0, 32) : [],
  };
  if (!isRecord(share)) return sharing;
  const { id, path, password_protected: isProtected, expires_at: expiresAt, link_path: linkPath, status } = share;
  const holds =
    typeof id === "string" &&
    ID.test(id) &&
    path === `/api/v1/app-shares/${id}` &&
    isProtected === true &&
    typeof expiresAt === "string" &&
    !Number.isNaN(Date.parse(expiresAt)) &&
    (linkPath === undefined || linkPath === `/s/${id}`);
  if (!holds) throw new Error("invalid application share");
  return {
    ...sharing,
    share: {
      id,
      path,
      expiresAt,
      status: STATUS.find((known) => known === status) ?? "unknown",
      ...(linkPath !== undefined && { linkPath }),
    },
  };
}

const ask = (client: LocalServerClient, name: string, method: "GET" | "PUT" | "DELETE", body?: object) =>
  client.rawFetch({
    path: `/api/v1/apps/${encodeURIComponent(name)}/sharing`,
    method,
    body,
    timeoutMs: 10_000,
    withAuth: true,
  });

export const isSharePassword = (password: string): boolean => password.length >= 8 && password.length <= 64;

export const getAppSharing = async (client: LocalServerClient, name: string): Promise<AppSharing> =>
  parseAppSharing(await ask(client, name, "GET"));

/** Whatever the device answers, it has stopped it. */
export async function stopAppSharing(client: LocalServerClient, name: string): Promise<void> {
  await ask(client, name, "DELETE");
}

/** Creates the share, or changes the one that there is. */
export async function saveAppSharing(
  client: LocalServerClient,
  name: string,
  days: ShareDays,
  password: string,
): Promise<AppSharing> {
  if (!SHARE_DAYS.includes(days) || !isSharePassword(password)) throw new Error("invalid sharing settings");
  return parseAppSharing(await ask(client, name, "PUT", { expires_in_days: days, password }));
}

/** Without letters and digits that look alike, for it is read out and typed. */
export function generateAppSharePassword(): string {
  const letters = "abcdefghjkmnpqrstuvwxyz23456789";
  const random = crypto.getRandomValues(new Uint32Array(12));
  return [...random].map((number) => letters[number % letters.length]).join("");
}

export const appShareURLs = ({ linkPath, path }: AppShare, entryOrigins: readonly string[]): string[] =>
  entryOrigins.map((origin) => origin + (linkPath ?? path));
