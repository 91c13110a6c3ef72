import { isRecord } from "#shared/readers.ts";
import { joinedUrl } from "#src/services/local-server/device-address.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { getAppShareCapabilities } from "./capabilities.ts";

const OWN_COMPUTER = /^(?:localhost|.+\.localhost|127\.\d+\.\d+\.\d+|\[::1\])$/;

/** An encrypted page gets an empty frame for whatever isn't encrypted itself, unless it comes from this computer. */
export function isFrameBlockedByMixedContent(src: string, page = location.href): boolean {
  const [frame, outside] = [URL.parse(src), URL.parse(page)];
  return outside?.protocol === "https:" && frame?.protocol === "http:" && !OWN_COMPUTER.test(frame.hostname);
}

const TICKET = /^[A-Za-z0-9_-]{20,256}$/;
const LONGEST_PATH = 1024;

/** What the host asks for in the name of a frame; the same as for pages of the shell. */
export const newFrameName = (): string => `morvane-app-${crypto.randomUUID().replaceAll("-", "")}`;

/** The open path of the device in the form that opens this app and nothing else. */
function checkedOpenPath(answer: unknown, name: string, baseUrl: string): string {
  const openPath = isRecord(answer) ? answer["open_path"] : undefined;
  const path = `/api/v1/apps/${encodeURIComponent(name)}/access/open`;
  const url = typeof openPath === "string" ? URL.parse(openPath, baseUrl) : null;
  const [parameter, ...others] = [...(url?.searchParams ?? [])];
  const holds =
    typeof openPath === "string" &&
    openPath.length <= LONGEST_PATH &&
    openPath.startsWith(`${path}?`) &&
    !openPath.includes("#") &&
    url?.origin === URL.parse(baseUrl)?.origin &&
    url?.pathname === path &&
    others.length === 0 &&
    parameter?.[0] === "ticket" &&
    TICKET.test(parameter[1]);
  if (!holds) throw new Error("invalid application access ticket");
  return openPath;
}

/**
 * The address that a frame loads. Each is good for one navigation, so every further one asks again. Without the time at which
 * the app was made it finds what the last one of its name has kept.
 */
export async function prepareAppFrameURL(
  client: LocalServerClient,
  name: string,
  target = "http",
  frameName?: string,
  madeAt?: number,
): Promise<string> {
  const { check } = standingNow();
  const { clientAccess } = await getAppShareCapabilities(client);
  check();
  const { baseUrl, deviceSn } = client;
  const app = { appName: name, deviceSn, baseUrl, ...(madeAt !== undefined && { madeAt }) };
  const access = desktop()?.appClientAccess;
  if (!clientAccess) {
    // The application has a door of its own for these, too, which keeps apps apart.
    if (access?.open && frameName) return access.open({ ...app, frameName });
    if (target === "http") return client.getNasAppHttpUrl(name);
    return joinedUrl(baseUrl, `/api/v1/apps/${encodeURIComponent(name)}/preview/`);
  }
  const session = await client.rawFetch({
    path: `/api/v1/apps/${encodeURIComponent(name)}/access-session`,
    method: "POST",
    body: { target },
    timeoutMs: 5000,
    withAuth: true,
  });
  check();
  const openPath = checkedOpenPath(session, name, baseUrl);
  if (!desktop()) return new URL(openPath, baseUrl).href;
  if (!frameName || !access?.open) throw new Error("desktop application access needs an updated client");
  return access.open({ ...app, openPath, frameName });
}
