import { createRoute, redirect, useNavigate } from "@tanstack/react-router";
import { useEffect } from "react";
import { keyText, optional, record } from "#shared/readers.ts";
import {
  getAgentOfficeEnabled,
  hasAgentOffice,
  useAgentOfficeEnabled,
} from "#src/components/workspace/community/agent-office/preferences.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({ focusAgentId: optional(keyText(512)) });

/** The chat has everything that was open over the office, such as the settings. */
function chatSearch(officeSearch: object) {
  const { focusAgentId: _, ...search } = officeSearch as Record<string, unknown>;
  return search;
}

/** The shell shows the office itself and keeps it; the route only says when. */
export const agentOfficeRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/agent-office",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  beforeLoad: ({ location }) => {
    if (hasAgentOffice() && getAgentOfficeEnabled()) return;
    redirect({ to: "/workspace/chat", search: chatSearch(location.search), replace: true, throw: true });
  },
  component: AgentOfficeRoute,
});

/** Somebody may switch the office off while they are in it. */
function AgentOfficeRoute() {
  const isEnabled = useAgentOfficeEnabled();
  const navigate = useNavigate();
  useEffect(() => {
    if (!isEnabled) void navigate({ to: "/workspace/chat", search: chatSearch, replace: true });
  }, [isEnabled, navigate]);
  return null;
}
