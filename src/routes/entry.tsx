import { createRoute } from "@tanstack/react-router";
import { CloudAccessPending } from "#src/components/onboarding/cloud-access-pending.tsx";
import { EntryFailed } from "./entry/entry-failed.tsx";
import { guardEntry } from "./entry/guards.ts";
import { rootRoute } from "./root.tsx";

export const entryRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/",
  beforeLoad: guardEntry,
  pendingComponent: CloudAccessPending,
  errorComponent: EntryFailed,
});
