import { createRoute, redirect } from "@tanstack/react-router";
import { keyText, optional, record } from "#shared/readers.ts";
import { getAgentOfficeEnabled, hasAgentOffice } from "#src/components/workspace/community/agent-office/preferences.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({ focusAgentId: optional(keyText(512)) });

/** The shell shows the office itself and keeps it; the route only says when. */
export const agentOfficeRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/agent-office",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  beforeLoad: () => {
    if (!hasAgentOffice() || !getAgentOfficeEnabled()) redirect({ to: "/workspace/chat", replace: true, throw: true });
  },
  component: () => null,
});
