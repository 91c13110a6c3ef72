import { Refusal } from "../answers.ts";
import { type Guest, type Standing, unlessOver } from "./guest.ts";

const NAVIGATION_MS = 30_000;

/**
 * Runs what leads the page elsewhere, and waits until that stands there whole, also after a redirection. The trigger
 * answers how to know that the page has left.
 */
export async function withNavigationTimeout(
  guest: Guest,
  standing: Standing,
  trigger: (standing: Standing) => Promise<() => boolean>,
): Promise<void> {
  const late = new AbortController();
  const timer = setTimeout(
    () => late.abort(new Refusal("browser_navigation_timeout", "browser navigation timed out")),
    NAVIGATION_MS,
  );
  const both = AbortSignal.any([standing, late.signal]);
  try {
    const hasLeft = await unlessOver(both, () => trigger(both));
    await guest.until(both, hasLeft);
    await guest.until(both, () => guest.loaded === guest.document || guest.failure !== undefined);
    if (guest.failure) throw new Refusal("browser_navigation_failed", `navigation failed: ${guest.failure}`);
  } finally {
    clearTimeout(timer);
  }
}

type Navigated = { loaderId?: string; errorText?: string };

/** Leads the page to an address of the web. */
export function loadAddress(guest: Guest, standing: Standing, address: string): Promise<void> {
  return withNavigationTimeout(guest, standing, async (both) => {
    const { loaderId, errorText } = await guest.step<Navigated>(both, "Page.navigate", { url: address });
    const code = errorText?.replace(/^net::/, "");
    if (code) throw new Refusal("browser_navigation_failed", `navigation failed (${code}): the page can't be loaded`);
    // Another place in the same document loads nothing.
    return () => loaderId === undefined || guest.documents.includes(loaderId);
  });
}

/** One entry back or more. */
export function loadEntry(guest: Guest, standing: Standing, entryId: number): Promise<void> {
  return withNavigationTimeout(guest, standing, async (both) => {
    const { moves } = guest;
    await guest.step(both, "Page.navigateToHistoryEntry", { entryId });
    return () => guest.moves > moves;
  });
}

const BEGINS_MS = 80;
const PATIENCE_MS = 5000;

/** What was pressed may lead elsewhere. Whoever looks next should see the new page, unless it takes long. */
export async function settled(guest: Guest, standing: Standing): Promise<void> {
  const { moves } = guest;
  const soon = AbortSignal.any([standing, AbortSignal.timeout(BEGINS_MS)]);
  await guest.until(soon, () => guest.loading || guest.moves > moves).catch(() => {});
  const later = AbortSignal.any([standing, AbortSignal.timeout(PATIENCE_MS)]);
  await guest.until(later, () => !guest.loading).catch(() => {});
  standing.throwIfAborted();
}
