import { type RefObject, useEffect, useRef } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { useCreditScope } from "#src/hooks/credits/use-credit-resource.ts";
import { type CreditScene, trackCreditInsufficient } from "#src/services/tracking/index.ts";

const MAX_EXPOSURES = 512;
const HIDDEN = '[inert], [hidden], [aria-hidden="true"]';

/** What this page has reported, by account, region and failure. */
const reported = new BoundedMap<string, true>(MAX_EXPOSURES);

/** Reports once that somebody really saw the card: not behind a dialog, and not in a window that nobody looks at. */
export function useCreditInsufficientExposure(
  scene: CreditScene,
  key: string,
  report = trackCreditInsufficient,
): RefObject<HTMLDivElement | null> {
  const element = useRef<HTMLDivElement>(null);
  const scope = useCreditScope();
  useEffect(() => {
    const card = element.current;
    const identity = JSON.stringify([scope, scene, key]);
    if (!card || typeof IntersectionObserver === "undefined" || reported.has(identity)) return;
    let isInView = false;
    const look = () => {
      if (!isInView || !card.isConnected || document.hidden || card.closest(HIDDEN)) return;
      stop();
      if (reported.has(identity)) return;
      reported.set(identity, true);
      report(scene);
    };
    const view = new IntersectionObserver((changes) => {
      isInView = changes.at(-1)?.isIntersecting === true;
      look();
    });
    const covers = new MutationObserver(look);
    const stop = () => {
      view.disconnect();
      covers.disconnect();
      document.removeEventListener("visibilitychange", look);
    };
    view.observe(card);
    for (let above: Element | null = card; above; above = above.parentElement) {
      covers.observe(above, { attributeFilter: ["inert", "hidden", "aria-hidden"] });
    }
    document.addEventListener("visibilitychange", look);
    return stop;
  }, [scope, scene, key, report]);
  return element;
}
