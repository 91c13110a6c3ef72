import { createRoute } from "@tanstack/react-router";
import { NotBuiltYet } from "#src/components/onboarding/not-built-yet.tsx";
import { workspaceRoute } from "./workspace.tsx";

export const meetingsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/meetings",
  component: NotBuiltYet,
});
