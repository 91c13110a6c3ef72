import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { optional, record, text } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  /** Where the back button of an app leads. */
  from: optional(text(4096)),
});

export const appsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/apps",
  component: lazyRouteComponent(() => import("#src/components/workspace/generated-app/apps-page.tsx"), "AppsPage"),
});

/** Draws nothing by itself: apps stay where they are while the user goes elsewhere. */
export const appRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/apps/$appId",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: lazyRouteComponent(
    () => import("#src/components/workspace/generated-app/app-runner-route.tsx"),
    "GeneratedAppRunnerRoute",
  ),
});
