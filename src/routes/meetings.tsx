import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { workspaceRoute } from "./workspace.tsx";

export const meetingsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/meetings",
  component: lazyRouteComponent(
    () => import("#src/components/workspace/meeting/list/meetings-page.tsx"),
    "MeetingsPage",
  ),
});
