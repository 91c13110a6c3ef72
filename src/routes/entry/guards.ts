import { type ParsedLocation, redirect } from "@tanstack/react-router";
import { isWechatCallback } from "#src/services/account/index.ts";
import { signInPageOf } from "#src/utils/session/index.ts";
import {
  signInRouteForWorkspaceRedirect,
  workspaceRedirectFromLocation,
} from "#src/utils/session/workspace-redirect.ts";
import { type EntryServices, resolveEntryAccess } from "./entry-access.ts";

export type GuardContext = {
  entry: EntryServices;
  /** The routes on screen, while others are being loaded. */
  currentMatches: () => readonly { routeId: string; status: string }[];
};

type Navigation = {
  context: GuardContext;
  location: ParsedLocation;
  cause: "enter" | "stay" | "preload";
  abortController: AbortController;
};

/** Admits to the workspace, or leads to sign-in or device set-up. Inside an admitted workspace nothing is asked anew. */
export async function guardWorkspace({ context, location, cause, abortController }: Navigation): Promise<void> {
  const { entry, currentMatches } = context;
  const toSignIn = (keepsDestination: boolean): never => {
    const isExplicit = entry.consumeExplicitSignOut();
    const redirectTo = keepsDestination && !isExplicit ? workspaceRedirectFromLocation(location) : undefined;
    throw redirect({ to: signInRouteForWorkspaceRedirect(redirectTo), search: redirectTo ? { redirectTo } : {} });
  };

  const isAdmitted =
    cause === "stay" &&
    currentMatches().some(({ routeId, status }) => routeId === "/workspace" && status === "success");
  if (!entry.isLoggedIn()) toSignIn(cause !== "stay");
  // A detached chat belongs to the device that was chosen before it opened.
  if (isAdmitted || entry.windowRole() === "detached-chat") return;

  await resolveEntryAccess(
    abortController.signal,
    (decision) => {
      if (!decision.signedIn) return toSignIn(false);
      const isClean = location.pathname === decision.to && !location.searchStr && !location.hash;
      const dropsDeepLink = !decision.keepDestination || cause === "stay";
      // The account's own settings are there without a device, too: its plan, its data, its end.
      const isForSettings = "settings" in location.search;
      if ((decision.to === "/onboarding/setup" && !isForSettings) || (dropsDeepLink && !isClean))
        throw redirect({ to: decision.to, replace: true });
    },
    entry,
  );
}

/** Where the application starts: always leads on. */
export async function guardEntry({ context: { entry }, abortController }: Navigation): Promise<void> {
  const ownSearch = window.location.search;
  if (window.name.startsWith("morvane-home-assistant-callback:"))
    throw redirect({ to: "/home-assistant-callback", replace: true });
  if (isWechatCallback(ownSearch)) throw redirect({ to: "/wechat-callback", replace: true });
  const signInRoute = () => signInPageOf(entry.region());
  const isDetachedChat = entry.windowRole() === "detached-chat";
  const detached = new URLSearchParams(ownSearch);
  const agentId = detached.get("detachedAgentId");
  const conversationId = detached.get("detachedConversationId");

  if (!entry.isLoggedIn())
    throw redirect({ to: isDetachedChat ? signInRoute() : "/onboarding/welcome", replace: true });
  if (isDetachedChat && detached.get("detachedChat") === "1" && agentId) {
    throw redirect({
      to: "/workspace/chat/$agentId",
      params: { agentId },
      search: { detachedChat: true, ...(conversationId && { conversationId }) },
      replace: true,
    });
  }
  await resolveEntryAccess(
    abortController.signal,
    (decision) => {
      if (decision.signedIn) throw redirect({ to: decision.to, replace: true });
      const toSignIn = entry.isSessionExpired() || isDetachedChat;
      throw redirect({ to: toSignIn ? signInRoute() : "/onboarding/welcome", replace: true });
    },
    entry,
  );
}
