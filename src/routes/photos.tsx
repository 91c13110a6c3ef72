import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { photosPage } from "#src/components/workspace/photos/pages.ts";
import { type PhotosSearch, readPhotosSearch } from "#src/utils/photos/photos-search.ts";
import { workspaceRoute } from "./workspace.tsx";

export const photosRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/photos",
  validateSearch: (given: Record<string, unknown>): PhotosSearch => readPhotosSearch(given) ?? {},
  component: lazyRouteComponent(photosPage, "PhotosPage"),
});
