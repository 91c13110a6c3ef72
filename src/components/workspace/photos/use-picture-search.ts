import { useEffect, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { listSource, type MediaSource } from "#src/stores/photos/media-timeline.ts";
import { searchPictures } from "#src/stores/photos/picture-search.ts";
import { ownLife } from "#src/utils/session/index.ts";

const TYPING_MS = 300;

type Found = { query: string; source?: MediaSource | undefined; isFailed: boolean };
const NOTHING: Found = { query: "", isFailed: false };

/** What a search finds, while there is one. The last hits stay until the next ones are there. */
export function usePictureSearch(client: LocalServerClient, query: string) {
  const [found, setFound] = useState(NOTHING);
  const [asked, setAsked] = useState({ again: 0 });
  const wanted = query.trim();
  // A search that has ended leaves no hits to the next one.
  if (!wanted && found.query) setFound(NOTHING);
  useEffect(() => {
    if (!wanted || asked.again < 0) return;
    const { isOver, end } = ownLife();
    const ask = async () => {
      const answer = await searchPictures(client, wanted).then(
        (items) => ({ query: wanted, source: listSource(items), isFailed: false }),
        (error: unknown) => {
          console.warn("[photos] a search failed", error);
          return { query: wanted, isFailed: true };
        },
      );
      if (!isOver()) setFound(answer);
    };
    const timer = setTimeout(() => void ask(), TYPING_MS);
    return () => {
      end();
      clearTimeout(timer);
    };
  }, [client, wanted, asked]);
  const shown = wanted ? found : undefined;
  return {
    /** What the hits are for: while others are on their way, not yet what is typed. */
    query: shown?.query ?? "",
    source: shown?.query ? shown.source : undefined,
    isFailed: shown?.isFailed === true,
    /** The hits for what is typed are still on their way. */
    isPending: wanted !== "" && found.query !== wanted,
    again: () => setAsked({ again: asked.again + 1 }),
  };
}
