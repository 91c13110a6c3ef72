import { createRoute } from "@tanstack/react-router";
import { PageToCome } from "#src/components/workspace/layout/page-to-come.tsx";
import { workspaceRoute } from "./workspace.tsx";

export const meetingsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/meetings",
  component: PageToCome,
});
