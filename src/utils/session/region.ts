import { factsOf, type Region, type RegionFacts, REGIONS } from "#shared/regions.ts";
import { Listeners } from "#shared/listeners.ts";
import { desktop } from "../desktop.ts";
import { sessionState } from "./session-state.ts";
import { signOutSteps } from "./sign-out-steps.ts";

/** Other windows learn of a change through the storage event of this key. */
export const REGION_STORAGE_KEY = "morvane_region";
const DEFAULT_REGION: Region = "Global";

const listeners = new Listeners();

const pinnedRegion = () => desktop()?.clouds?.pinnedRegion;

export const isRegionSelectionLocked = (): boolean => pinnedRegion() !== undefined;

/** The region that the application or the user has fixed; undefined before any choice. */
export function getKnownRegion(): Region | undefined {
  return pinnedRegion() ?? storedRegion();
}

export const getRegion = (): Region => getKnownRegion() ?? onlyServedRegion() ?? DEFAULT_REGION;

/** What holds in the user's region. */
export const regionFacts = (): RegionFacts => factsOf(getRegion());

/** Undefined when there is a choice, or nothing to choose from. */
function onlyServedRegion(): Region | undefined {
  const clouds = desktop()?.clouds;
  const served = REGIONS.filter((region) => clouds?.[region]);
  return served.length === 1 ? served[0] : undefined;
}

export type SignInPage = "/signin" | "/signin-cn";
export const signInPageOf = (region: Region): SignInPage =>
  factsOf(region).signsInWith === "phone" ? "/signin-cn" : "/signin";

/** To whose cloud one signs in there: the user's own where that is its page. */
export function regionOfPage(page: SignInPage): Region {
  const own = getRegion();
  return [own, ...REGIONS].find((region) => signInPageOf(region) === page) ?? own;
}

function storedRegion(): Region | undefined {
  try {
    const stored = sessionState.get(REGION_STORAGE_KEY);
    return REGIONS.find((region) => region === stored);
  } catch {
    return undefined;
  }
}

/** Does nothing in an application that serves one region only. */
export function setRegion(region: Region): void {
  if (isRegionSelectionLocked()) return;
  const before = getRegion();
  sessionState.set(REGION_STORAGE_KEY, region);
  if (region === before) return;
  // What is known of connectors belongs to the region's cloud.
  void signOutSteps.run("clearConnectorFreshness");
  listeners.tell();
}

/** Hears changes that this window made. */
export const subscribeRegion = (listener: () => void): (() => void) => listeners.add(listener);
