import { useEffect } from "react";
import { trackContextEvent } from "#src/services/tracking/index.ts";
import { useRailLibrary } from "#src/components/workspace/layout/rail/rail-library.ts";
import { ContextLibrary } from "./context-library.tsx";

/** The library as a page of its own. Its tree stands in the rail, where that has room for it. */
export function FilesPage() {
  useEffect(() => {
    useRailLibrary.setState({ mode: "context" });
    trackContextEvent("tolv_context_pageview");
  }, []);
  return <ContextLibrary />;
}
