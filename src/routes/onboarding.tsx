import { createRoute } from "@tanstack/react-router";
import { NotBuiltYet } from "#src/components/onboarding/not-built-yet.tsx";
import { rootRoute } from "./root.tsx";

const shared = { getParentRoute: () => rootRoute, component: NotBuiltYet };

export const welcomeRoute = createRoute({ ...shared, path: "/onboarding/welcome" });
export const setupRoute = createRoute({ ...shared, path: "/onboarding/setup" });
