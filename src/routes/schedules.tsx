import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { keyText, optional, record } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  /** The task that is looked at: ids of tasks are unique within one agent. */
  agentId: optional(keyText(512)),
  jobId: optional(keyText(512)),
});

export const schedulesRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/schedules",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: lazyRouteComponent(
    () => import("#src/components/workspace/schedule/planner-page.tsx"),
    "ScheduledTasksRoute",
  ),
});
