import { cloudAddresses } from "#shared/cloud-addresses.ts";
import type { Plays } from "./sign-in-window.ts";

const HOST = "weread.qq.com";

/** In a simulated home its cloud answers in place of the real site, cookies included. */
export function playedWeRead(settings: Readonly<Record<string, string | undefined>>): Plays | undefined {
  const cloud = cloudAddresses(settings, "CN")?.gateway;
  if (!cloud) return undefined;
  return async ({ url, method, headers, postData }) => {
    const { hostname, pathname, search } = new URL(url);
    if (hostname !== HOST && !hostname.endsWith(`.${HOST}`)) return undefined;
    const response = await fetch(`${cloud}/sim/weread/${hostname}${pathname}${search}`, {
      method,
      headers: { cookie: headers["Cookie"] ?? headers["cookie"] ?? "" },
      body: method === "GET" || method === "HEAD" ? null : postData,
      redirect: "manual",
    });
    const kept = [...response.headers].filter(([name]) => /^(?:content-type|location|set-cookie)$/.test(name));
    return { status: response.status, headers: kept, body: new Uint8Array(await response.arrayBuffer()) };
  };
}
