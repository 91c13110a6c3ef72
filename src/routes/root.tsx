import { createRootRouteWithContext } from "@tanstack/react-router";
import type { GuardContext } from "./entry/guards.ts";

export const rootRoute = createRootRouteWithContext<GuardContext>()();
