import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { either, flag, keyText, mapped, matching, optional, record, text, whole } from "#shared/readers.ts";
import { forgetWorkspaces } from "#src/components/workspace/right-workspace/forget-workspaces.ts";
import { workspaceRoute } from "./workspace.tsx";

const readSearch = record({
  conversationId: optional(keyText(512)),
  /** History id of the message to bring into view. */
  anchorMessageId: optional(either(whole, mapped(matching(/^\d{1,15}$/), Number))),
  activityAnchor: optional(text(512)),
  prompt: optional(text()),
  detachedChat: optional(flag),
});

/** Else the router leaves in place what couldn't be read. */
const nothing: object = { conversationId: undefined };

/** Draws all chat pages; the two below it only name what is shown. */
export const chatRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/chat",
  validateSearch: (search: Record<string, unknown>) => ({ ...nothing, ...readSearch(search) }),
  component: lazyRouteComponent(() => import("./workspace/first-screen.ts"), "ChatLayout"),
  onLeave: forgetWorkspaces,
});
export const newChatRoute = createRoute({ getParentRoute: () => chatRoute, path: "/" });
export const agentChatRoute = createRoute({ getParentRoute: () => chatRoute, path: "/$agentId" });
