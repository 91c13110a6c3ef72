import {
  createBrowserHistory,
  createMemoryHistory,
  createRouter,
  Navigate,
  type RouterHistory,
} from "@tanstack/react-router";
import { createElement } from "react";
import { captureRouteCrash, RouteCrashView } from "#src/components/app-crash-boundary/route-crash-view.tsx";
import { type EntryServices, entryServices } from "./entry/entry-access.ts";
import type { GuardContext } from "./entry/guards.ts";
import { parseSearch, stringifySearch } from "./search.ts";
import { routeTree } from "./tree.ts";

/** Hears of Back and Forward before the router does, once the first screen stands. */
export const beforeRouter: { onPop?: (event: PopStateEvent) => void } = {};

/**
 * Keeps the page behind the "#" of the address. What stands before it names the window, and the library's own history
 * would add that to the page's search.
 */
function pageHistory(): RouterHistory {
  window.addEventListener("popstate", (event) => beforeRouter.onPop?.(event));
  return createBrowserHistory({
    parseLocation: () => {
      const { location } = createMemoryHistory({ initialEntries: [window.location.hash.slice(1) || "/"] });
      // An address that was typed or clicked has no state yet.
      return { ...location, state: (window.history.state as typeof location.state | null) ?? location.state };
    },
    createHref: (href) => `${window.location.pathname}${window.location.search}#${href}`,
  });
}

export function createPageRouter(history: RouterHistory = pageHistory(), entry: EntryServices = entryServices) {
  const context: GuardContext = { entry, currentMatches: () => router.state.matches };
  const router = createRouter({
    routeTree,
    history,
    parseSearch,
    stringifySearch,
    context,
    defaultErrorComponent: RouteCrashView,
    defaultOnCatch: captureRouteCrash,
    // An address that leads nowhere leads to the start.
    defaultNotFoundComponent: () => createElement(Navigate, { to: "/", replace: true }),
    // Most decisions are made before anyone would see a loading screen.
    defaultPendingMs: 200,
    defaultPendingMinMs: 300,
  });
  return router;
}

declare module "@tanstack/react-router" {
  interface Register {
    router: ReturnType<typeof createPageRouter>;
  }
}
