import { useLayoutEffect, useMemo, useRef, useState } from "react";
import type { MediaSource } from "#src/stores/photos/media-timeline.ts";

/** A list without what has just gone, until it was read anew: a long one takes its time. */
export function useWithoutGone(listed: MediaSource) {
  const [gone, setGone] = useState<{ from: MediaSource; paths: ReadonlySet<string> }>();
  const latest = useRef(listed);
  useLayoutEffect(() => {
    latest.current = listed;
  });
  const source = useMemo(
    () => (gone?.from === listed ? (listed.without?.(gone.paths) ?? listed) : listed),
    [listed, gone],
  );
  const hide = (paths: readonly string[]) => {
    const from = latest.current;
    setGone((before) => ({ from, paths: new Set([...(before?.from === from ? before.paths : []), ...paths]) }));
  };
  return { source, hide };
}
