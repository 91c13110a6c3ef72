import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { type PhotosSearch, readPhotosSearch } from "#src/utils/photos/photos-search.ts";
import { workspaceRoute } from "./workspace.tsx";

export const photosRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/photos",
  validateSearch: (given: Record<string, unknown>): PhotosSearch => readPhotosSearch(given) ?? {},
  component: lazyRouteComponent(() => import("#src/components/workspace/content/photos-page.tsx"), "PhotosPage"),
});
