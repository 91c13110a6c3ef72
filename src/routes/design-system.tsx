import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { rootRoute } from "./root.tsx";

/** The kit's specimens, in a development build only. They stand beside the workspace, because they need no account. */
export const designSystemRoutes = import.meta.env.DEV
  ? [
      createRoute({
        getParentRoute: () => rootRoute,
        path: "/workspace/dev/design-system",
        component: lazyRouteComponent(() => import("#src/components/dev/design-system/specimens.tsx"), "Specimens"),
      }),
    ]
  : [];
