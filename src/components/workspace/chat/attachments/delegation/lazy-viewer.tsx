import { useState } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import type { DelegationViewerProps } from "./delegation-viewer.tsx";

const DelegationViewer = laterComponent(async () => (await import("./delegation-viewer.tsx")).DelegationViewer);

/** The viewer, loaded when somebody first wants to see a task. */
export function LazyDelegationViewer(props: DelegationViewerProps) {
  const [isWanted, setWanted] = useState(false);
  if (props.task && !isWanted) setWanted(true);
  return isWanted && <DelegationViewer {...props} />;
}
