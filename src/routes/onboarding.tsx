import { createRoute, lazyRouteComponent, redirect } from "@tanstack/react-router";
import { readWelcomeSearch } from "#src/components/onboarding/welcome/welcome-search.ts";
import { optional, record, text } from "#shared/readers.ts";
import { consumeGuideEntryIntent } from "#src/stores/guide/entry.ts";
import { setRegion } from "#src/utils/session/index.ts";
import { rootRoute } from "./root.tsx";

const readGuideSearch = record({ sn: optional(text(200)) });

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

/** Opens by itself for a device that has never talked with its owner, and never from an address. */
export const guideRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/onboarding/conversation",
  validateSearch: (search) => readGuideSearch(search) ?? {},
  beforeLoad: ({ context, location }) => {
    if (!context.entry.isLoggedIn()) throw redirect({ to: "/onboarding/welcome", replace: true });
    const { sn = "" } = readGuideSearch(location.search) ?? {};
    if (!consumeGuideEntryIntent(sn)) throw redirect({ to: "/workspace/chat", replace: true });
  },
  component: lazyRouteComponent(() => import("#src/components/onboarding/guide/guide-page.tsx"), "GuideRoute"),
});
