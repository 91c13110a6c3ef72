import { createRoute } from "@tanstack/react-router";
import { optional, record } from "#shared/readers.ts";
import { NotBuiltYet } from "#src/components/onboarding/not-built-yet.tsx";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";
import { rootRoute } from "./root.tsx";

const readSearch = record({ redirectTo: optional(safeWorkspaceRedirect) });
const shared = {
  getParentRoute: () => rootRoute,
  validateSearch: (search: Record<string, unknown>) => readSearch(search) ?? {},
  component: NotBuiltYet,
};

export const signInRoute = createRoute({ ...shared, path: "/signin" });
export const signInCnRoute = createRoute({ ...shared, path: "/signin-cn" });
