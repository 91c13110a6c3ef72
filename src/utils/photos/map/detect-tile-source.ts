import { factsOf, type Region } from "#shared/regions.ts";
import { getKnownRegion } from "#src/utils/session/index.ts";
import { resolveTileSource, tileAddress, type TileSourceChoice } from "./tile-sources.ts";

const DETECT_TIMEOUT_MS = 3000;
const CACHE_TTL_MS = 5 * 60_000;
/** It lies over China. */
const PROBED = [3, 6, 3] as const;
const CHINA_ZONES = /^(?:PRC|Asia\/(?:Shanghai|Chongqing|Chungking|Harbin|Urumqi|Kashgar|Beijing))$/;

export const isChinaTimeZone = (zone: string): boolean => CHINA_ZONES.test(zone);
const systemTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

type Fetch = typeof fetch;
type Decision = { tileSource: TileSourceChoice; china: boolean };
type DetectOptions = {
  now?: () => number;
  /** An empty one says that there is none. */
  region?: Region | "";
  deviceTimeZone?: () => Promise<string | undefined>;
  timeZone?: string;
  fetchImpl?: Fetch;
};

/** Whether the Chinese service answers at all, whatever it says. */
export async function probeGaode(fetchImpl: Fetch = fetch): Promise<boolean> {
  try {
    const address = tileAddress(resolveTileSource("gaode", "zh"), ...PROBED);
    await fetchImpl(address, { method: "HEAD", mode: "no-cors", signal: AbortSignal.timeout(DETECT_TIMEOUT_MS) });
    return true;
  } catch {
    return false;
  }
}

let cached: { key: string; at: number; decision: Decision } | undefined;

/** A service that gave no tiles isn't tried first again before the decision is made anew. */
export function rememberTileSourceFallback(choice: TileSourceChoice): void {
  if (cached) cached.decision = { ...cached.decision, tileSource: { ...choice, switched: false } };
}

/** Which service draws maps for this user. Never asked before the user has agreed to outside maps. */
export async function detectTileSource(options: DetectOptions = {}): Promise<Decision> {
  const { now = Date.now, deviceTimeZone, fetchImpl } = options;
  const region = options.region ?? getKnownRegion();
  const zone = region ? "" : (await deviceTimeZone?.()) || options.timeZone || systemTimeZone();
  const key = region ? `region:${region}` : `tz:${zone}`;
  if (cached?.key === key && now() - cached.at < CACHE_TTL_MS) return cached.decision;
  const china = region ? factsOf(region).maps === "gaode" : isChinaTimeZone(zone);
  const name = china && (await probeGaode(fetchImpl)) ? "gaode" : "google";
  const decision: Decision = { tileSource: { name, switched: false }, china };
  cached = { key, at: now(), decision };
  return decision;
}
