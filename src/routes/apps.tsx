import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { optional, record, text } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  /** Where the back button of an app leads. */
  from: optional(text(4096)),
});

const readListSearch = record({
  /** "new", or the conversation in which an app is being made. */
  create: optional(text(512)),
  agent: optional(text(512)),
});

export const appsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/apps",
  validateSearch: (search: Record<string, unknown>) => readListSearch(search) ?? {},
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
