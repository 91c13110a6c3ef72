import { createRootRouteWithContext, Outlet } from "@tanstack/react-router";
import { MeetingRecorderProvider } from "#src/components/workspace/meeting/meeting-recorder.tsx";
import type { GuardContext } from "./entry/guards.ts";

/** Nobody is recorded without seeing it, also while they set up a device outside the workspace. */
const Root = () => (
  <>
    <Outlet />
    <MeetingRecorderProvider />
  </>
);

export const rootRoute = createRootRouteWithContext<GuardContext>()({ component: Root });
