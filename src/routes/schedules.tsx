import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { constant, keyText, optional, record, text, time } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  /** The task that is looked at: ids of tasks are unique within one agent. */
  agentId: optional(keyText(512)),
  jobId: optional(keyText(512)),
  /** What all tasks have done, in place of the tasks. */
  view: optional(constant("runs")),
  /** The run that one came for: its document, its id, and when it ended. */
  outputFile: optional(text(512)),
  runId: optional(text(512)),
  finishedAt: optional(time),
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
