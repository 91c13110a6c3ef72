import { createRoute, lazyRouteComponent, redirect } from "@tanstack/react-router";
import { readWelcomeSearch } from "#src/components/onboarding/welcome/welcome-search.ts";
import { setRegion } from "#src/utils/session/index.ts";
import { rootRoute } from "./root.tsx";

export const welcomeRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/onboarding/welcome",
  validateSearch: (search) => readWelcomeSearch(search) ?? {},
  beforeLoad: ({ context, location }) => {
    if (context.entry.isLoggedIn()) throw redirect({ to: "/", replace: true });
    const region = readWelcomeSearch(location.search)?.region;
    if (region) setRegion(region);
  },
  component: lazyRouteComponent(() => import("#src/components/onboarding/welcome/welcome.tsx"), "WelcomeRoute"),
});

export const setupRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/onboarding/setup",
  beforeLoad: ({ context }) => {
    if (!context.entry.isLoggedIn()) throw redirect({ to: "/onboarding/welcome", replace: true });
  },
  component: lazyRouteComponent(() => import("#src/components/onboarding/device-setup-page.tsx"), "DeviceSetupPage"),
});
