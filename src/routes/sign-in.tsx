import { createRoute, lazyRouteComponent, redirect } from "@tanstack/react-router";
import { oneOf, optional, or, record, text } from "#shared/readers.ts";
import { factsOf, type Region, REGIONS } from "#shared/regions.ts";
import { AUTH_RETURN_SOURCES } from "#src/components/auth/return-sources.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import {
  getRegion,
  isRegionSelectionLocked,
  regionOfPage,
  setRegion,
  type SignInPage,
  signInPageOf,
} from "#src/utils/session/index.ts";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";
import type { GuardContext } from "./entry/guards.ts";
import { rootRoute } from "./root.tsx";

const shared = { redirectTo: optional(safeWorkspaceRedirect), identifier: optional(text(320)) };

// Guards read the search anew: the router gives them what the reader left out as well.
const readSignIn = record({
  ...shared,
  loginMode: optional(oneOf("password", "code")),
  region: optional(oneOf(...REGIONS)),
});
const readSignInCn = record({ ...shared, loginMode: optional(oneOf("password", "sms-code")) });

type SignInSearch = { redirectTo?: string; identifier?: string; loginMode?: string };

/** Whoever is signed in has no business here. The address may name the other region, whose cloud doesn't know them. */
function guardSignedOut({ entry }: GuardContext, redirectTo: string | undefined): void {
  if (entry.isLoggedIn()) throw redirect({ href: redirectTo ?? "/workspace/chat", replace: true });
}

/** Until such a window has closed. */
const CLOSING_MS = 1000;

/** The main window signs in on the welcome page, and for a chat's own window, which can't and goes. */
async function guardSignIn(
  context: GuardContext,
  { redirectTo, identifier, loginMode }: SignInSearch,
  region?: Region,
) {
  guardSignedOut(context, redirectTo);
  const close = desktop()?.window?.closeCurrentDetachedChat;
  if (close) {
    close();
    await pause(CLOSING_MS);
  }
  if (context.entry.windowRole() !== "main") return;
  throw redirect({
    to: "/onboarding/welcome",
    search: {
      ...(region && { region, method: factsOf(region).signsInWith }),
      ...(identifier && { identifier }),
      ...(loginMode === "password" && { authMode: "password" }),
      ...(redirectTo && { redirectTo }),
    },
    replace: true,
  });
}

/** Each screen signs in to the cloud of its region. An application for one region has one of the two. */
function guardRegion(page: SignInPage, redirectTo: string | undefined): void {
  const region = regionOfPage(page);
  if (isRegionSelectionLocked() && getRegion() !== region)
    throw redirect({ to: signInPageOf(getRegion()), search: redirectTo ? { redirectTo } : {}, replace: true });
  setRegion(region);
}

const screens = () => import("#src/components/auth/screens.tsx");

export const signInRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/signin",
  validateSearch: (search) => readSignIn(search) ?? {},
  beforeLoad: async ({ context, location }) => {
    const search = readSignIn(location.search) ?? {};
    await guardSignIn(context, search, search.region);
    guardRegion("/signin", search.redirectTo);
  },
  component: lazyRouteComponent(screens, "SignInScreen"),
});

export const signInCnRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/signin-cn",
  validateSearch: (search) => readSignInCn(search) ?? {},
  beforeLoad: async ({ context, location }) => {
    const search = readSignInCn(location.search) ?? {};
    await guardSignIn(context, search, regionOfPage("/signin-cn"));
    guardRegion("/signin-cn", search.redirectTo);
  },
  component: lazyRouteComponent(screens, "CNLoginScreen"),
});

const readForgotPassword = record({
  ...shared,
  region: optional(oneOf(...REGIONS)),
  source: optional(oneOf(...Object.values(AUTH_RETURN_SOURCES))),
  loginMode: optional(text(20)),
  method: optional(oneOf("phone", "email")),
});

export const forgotPasswordRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/forgot-password",
  validateSearch: (search) => readForgotPassword(search) ?? {},
  beforeLoad: ({ context, location }) => {
    const { region, redirectTo } = readForgotPassword(location.search) ?? {};
    guardSignedOut(context, redirectTo);
    if (region) setRegion(region);
  },
  component: lazyRouteComponent(
    () => import("#src/components/auth/forgot-password/forgot-password-screen.tsx"),
    "ForgotPasswordScreen",
  ),
});

const readWechatPhone = record({ flow: or(text(100), ""), redirectTo: optional(safeWorkspaceRedirect) });

export const wechatPhoneRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/wechat-phone",
  validateSearch: (search): { flow: string; redirectTo?: string } => readWechatPhone(search) ?? { flow: "" },
  beforeLoad: ({ context, location }) => guardSignedOut(context, readWechatPhone(location.search)?.redirectTo),
  component: lazyRouteComponent(
    () => import("#src/components/auth/social/wechat-bind-phone-page.tsx"),
    "WechatBindPhonePage",
  ),
});

export const homeAssistantCallbackRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/home-assistant-callback",
  component: lazyRouteComponent(
    () => import("#src/components/profile/connectors/at-home/home-assistant-callback.tsx"),
    "HomeAssistantCallback",
  ),
});

export const wechatCallbackRoute = createRoute({
  getParentRoute: () => rootRoute,
  path: "/wechat-callback",
  component: lazyRouteComponent(() => import("#src/components/auth/social/wechat-callback.tsx"), "WechatCallback"),
});
