import { createRoute } from "@tanstack/react-router";
import { flag, optional, record, text } from "#shared/readers.ts";
import { NotBuiltYet } from "#src/components/onboarding/not-built-yet.tsx";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({ conversationId: optional(text(512)), detachedChat: optional(flag) });

export const chatRoute = createRoute({ getParentRoute: () => workspaceRoute, path: "/chat", component: NotBuiltYet });
export const agentChatRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/chat/$agentId",
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: NotBuiltYet,
});
