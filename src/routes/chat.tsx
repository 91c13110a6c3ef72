import { createRoute } from "@tanstack/react-router";
import { either, flag, mapped, matching, optional, record, text, whole } from "#shared/readers.ts";
import { PageToCome } from "#src/components/workspace/layout/page-to-come.tsx";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  conversationId: optional(text(512)),
  /** History id of the message to bring into view. */
  anchorMessageId: optional(either(whole, mapped(matching(/^\d{1,15}$/), Number))),
  activityAnchor: optional(text(512)),
  prompt: optional(text()),
  detachedChat: optional(flag),
});
const validateSearch = (search: Record<string, unknown>) => readSearch(search) ?? {};

export const chatRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/chat",
  validateSearch,
  component: PageToCome,
});
export const agentChatRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/chat/$agentId",
  validateSearch,
  component: PageToCome,
});
