/** Below these paths of the pages' own origin a development server hands requests to devices. */
const DEVICE_PROXY_PREFIX = "/__morvane_device";

type Settings = Readonly<Record<string, string | undefined>>;

const HOST = "MORVANE_DEV_DEVICE_HOST";
const PORT = "MORVANE_DEV_DEVICE_PORT";
const ANY_PORT = "MORVANE_DEVICE_PORT";
const MORE = "MORVANE_DEV_DEVICE_ORIGINS";

/** The device that a development build talks to, as an origin. */
export function devLocalServerTarget(settings: Settings): string {
  const host = settings[HOST]?.trim() || "127.0.0.1";
  const target = new URL(/^https?:\/\//.test(host) ? host : `http://${host}`);
  if (!target.port) {
    const setting = settings[PORT]?.trim() ? PORT : ANY_PORT;
    const port = settings[setting]?.trim() || "9090";
    if (!/^\d+$/.test(port) || Number(port) < 1 || Number(port) > 65_535)
      throw new Error(`${setting} must be a port between 1 and 65535`);
    target.port = port;
  }
  return target.origin;
}

/** Every origin that the development server forwards to, with the path below which it does. */
export function localProxyTargets(settings: Settings): Map<string, string> {
  const targets = new Map([[devLocalServerTarget(settings), DEVICE_PROXY_PREFIX]]);
  const more = (settings[MORE] ?? "").split(",").map((entry) => entry.trim());
  for (const entry of more.filter(Boolean)) {
    if (!URL.canParse(entry) || !/^https?:$/.test(new URL(entry).protocol))
      throw new Error(`${MORE} has an entry that is no http origin: ${entry}`);
    const { origin } = new URL(entry);
    if (!targets.has(origin)) targets.set(origin, `${DEVICE_PROXY_PREFIX}_${targets.size}`);
  }
  return targets;
}
