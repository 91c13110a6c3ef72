import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { finite, mapped, optional, record } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  /** The meeting that is opened, */
  meetingId: optional(normalizeMeetingId),
  /** and the second of its recording from which it is heard. */
  sourceStart: optional(mapped(finite, (second) => (second >= 0 ? second : undefined))),
});

export const meetingsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/meetings",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: lazyRouteComponent(
    () => import("#src/components/workspace/meeting/list/meetings-page.tsx"),
    "MeetingsPage",
  ),
});
