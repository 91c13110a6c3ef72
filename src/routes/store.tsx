import { createRoute } from "@tanstack/react-router";
import { PageToCome } from "#src/components/workspace/layout/page-to-come.tsx";
import { workspaceRoute } from "./workspace.tsx";

export const storeRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/store",
  component: PageToCome,
});
