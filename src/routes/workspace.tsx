import { createRoute, lazyRouteComponent, redirect } from "@tanstack/react-router";
import { CloudAccessPending } from "#src/components/onboarding/cloud-access-pending.tsx";
import { EntryFailed } from "./entry/entry-failed.tsx";
import { guardWorkspace } from "./entry/guards.ts";
import { rootRoute } from "./root.tsx";

/** The workspace area. Its pages name this route as their parent. */
export const workspaceRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/workspace",
  beforeLoad: guardWorkspace,
  component: lazyRouteComponent(() => import("./workspace/first-screen.ts"), "WorkspaceShell"),
  pendingComponent: CloudAccessPending,
  errorComponent: EntryFailed,
});

export const workspaceStartRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/",
  beforeLoad: () => {
    throw redirect({ to: "/workspace/chat", replace: true });
  },
});
