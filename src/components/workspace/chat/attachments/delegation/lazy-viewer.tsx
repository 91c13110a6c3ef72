import { lazy, Suspense, useState } from "react";
import type { DelegationViewerProps } from "./delegation-viewer.tsx";

const DelegationViewer = lazy(async () => ({ default: (await import("./delegation-viewer.tsx")).DelegationViewer }));

/** The viewer, loaded when somebody first wants to see a task. */
export function LazyDelegationViewer(props: DelegationViewerProps) {
  const [isWanted, setWanted] = useState(false);
  if (props.task && !isWanted) setWanted(true);
  return (
    isWanted && (
      <Suspense>
        <DelegationViewer {...props} />
      </Suspense>
    )
  );
}
