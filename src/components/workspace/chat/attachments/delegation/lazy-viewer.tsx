import { lazy, Suspense } from "react";
import type { DelegationViewerProps } from "./delegation-viewer.tsx";

const DelegationViewer = lazy(async () => ({ default: (await import("./delegation-viewer.tsx")).DelegationViewer }));

/** The viewer, loaded when somebody first wants to see a task. */
export const LazyDelegationViewer = (props: DelegationViewerProps) => (
  <Suspense>
    <DelegationViewer {...props} />
  </Suspense>
);
