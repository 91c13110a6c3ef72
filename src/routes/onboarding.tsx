import { createRoute, lazyRouteComponent, redirect } from "@tanstack/react-router";
import { readWelcomeSearch } from "#src/components/onboarding/welcome/welcome-search.ts";
import { optional, record, text } from "#shared/readers.ts";
import { consumeGuideEntryIntent, hideUntilLed } from "#src/stores/guide/entry.ts";
import { setRegion } from "#src/utils/session/index.ts";
import type { GuardContext } from "./entry/guards.ts";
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

type Entry = { context: GuardContext; location: { search: unknown } };

/** These open by themselves, for one device, and never from an address. */
const onlyWhenMeant =
  (kind: Parameters<typeof consumeGuideEntryIntent>[1]) =>
  ({ context, location }: Entry): void => {
    if (!context.entry.isLoggedIn()) throw redirect({ to: "/onboarding/welcome", replace: true });
    const { sn = "" } = readGuideSearch(location.search) ?? {};
    if (consumeGuideEntryIntent(sn, kind)) return;
    hideUntilLed();
    throw redirect({ to: "/workspace/chat", replace: true });
  };

/** For a device that its owner has just met: what it may use for them. The talk follows. */
export const prepareRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/onboarding/prepare",
  validateSearch: (search) => readGuideSearch(search) ?? {},
  beforeLoad: onlyWhenMeant("prepare"),
  component: lazyRouteComponent(() => import("#src/components/onboarding/guide/prepare.tsx"), "PrepareRoute"),
});

/** For a device that has never talked with its owner. */
export const guideRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/onboarding/conversation",
  validateSearch: (search) => readGuideSearch(search) ?? {},
  beforeLoad: onlyWhenMeant("conversation"),
  component: lazyRouteComponent(() => import("#src/components/onboarding/guide/guide-page.tsx"), "GuideRoute"),
});

/** For one that has, and whose owner was never asked whether it may keep their days. */
export const dailyTraceRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/onboarding/daily-trace",
  validateSearch: (search) => readGuideSearch(search) ?? {},
  beforeLoad: onlyWhenMeant("daily-trace"),
  component: lazyRouteComponent(() => import("#src/components/onboarding/guide/daily-trace.tsx"), "DailyTraceRoute"),
});
