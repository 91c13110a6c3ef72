import { createRoute } from "@tanstack/react-router";
import { NotBuiltYet } from "#src/components/onboarding/not-built-yet.tsx";
import { workspaceRoute } from "./workspace.tsx";

export const filesRoute = createRoute({ getParentRoute: () => workspaceRoute, path: "/files", component: NotBuiltYet });
