import { createRoute } from "@tanstack/react-router";
import { rootRoute } from "./root.tsx";

/** The workspace area. Its pages name this route as their parent. */
export const workspaceRoute = createRoute({ getParentRoute: () => rootRoute, path: "/workspace" });
