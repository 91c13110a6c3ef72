import { createRoute, Navigate, redirect } from "@tanstack/react-router";
import { keyText, optional, record } from "#shared/readers.ts";
import {
  getAgentOfficeEnabled,
  hasAgentOffice,
  useAgentOfficeEnabled,
} from "#src/components/workspace/community/agent-office/preferences.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({ focusAgentId: optional(keyText(512)) });

/** The shell shows the office itself and keeps it; the route only says when. */
export const agentOfficeRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/agent-office",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  beforeLoad: ({ location }) => {
    if (hasAgentOffice() && getAgentOfficeEnabled()) return;
    const { focusAgentId: _, ...search } = location.search as Record<string, unknown>;
    redirect({ to: "/workspace/chat", search, replace: true, throw: true });
  },
  component: AgentOfficeRoute,
});

/** Somebody may switch the office off while they are in it. */
function AgentOfficeRoute() {
  return useAgentOfficeEnabled() ? null : <Navigate to="/workspace/chat" replace />;
}
