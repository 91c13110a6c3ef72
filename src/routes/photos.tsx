import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { workspaceRoute } from "./workspace.tsx";

export const photosRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/photos",
  component: lazyRouteComponent(() => import("#src/components/workspace/content/photos-page.tsx"), "PhotosPage"),
});
