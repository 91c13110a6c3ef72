import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { workspaceRoute } from "./workspace.tsx";

/** The kit's specimens; only a development build has them. */
export const designSystemRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/dev/design-system",
  component: lazyRouteComponent(() => import("#src/components/dev/design-system/specimens.tsx"), "Specimens"),
});
