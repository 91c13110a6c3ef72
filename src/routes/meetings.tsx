import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { finite, mapped, optional, record } from "#shared/readers.ts";
import { workspaceRoute } from "./workspace.tsx";

const second = mapped(finite, (value) => (value >= 0 ? value : undefined));

const readSearch = record({
  /** The meeting that is opened, */
  meetingId: optional(normalizeMeetingId),
  /** and the passage of it, in seconds, to which the address leads. */
  sourceStart: optional(second),
  sourceEnd: optional(second),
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
