import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { matching, oneOf, optional, record } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  tab: optional(oneOf("site", "agent")),
  /** The template that is looked at. */
  post: optional(matching(/^[A-Za-z0-9][\w.-]*$/, 128)),
});

export const storeRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/store",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: lazyRouteComponent(
    () => import("#src/components/workspace/community/store/store-route.tsx"),
    "StoreRoute",
  ),
});
