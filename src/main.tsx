import { RouterProvider } from "@tanstack/react-router";
import { type ReactNode, useEffect } from "react";
import { createRoot } from "react-dom/client";
import { waitAtMost } from "#shared/within-time.ts";
import { Scope } from "#shared/scope.ts";
import { RootCrashBoundary } from "./components/app-crash-boundary/root-crash-boundary.tsx";
import { SessionExpiredGuard } from "./components/auth/session-expired-guard.tsx";
import { KitProvider } from "./components/ui/kit-provider.tsx";
import { explainErrorsWith, loadNotices } from "./components/ui/notify.tsx";
import { followOtherWindows, startLanguage } from "./i18n/index.ts";
import { followAgentNavigation } from "./routes/agent-navigation.ts";
import { leaveDevicePages } from "./routes/leave-device-pages.ts";
import { createPageRouter } from "./routes/router.ts";
import { startCrashReporting } from "./services/crash-reporting/index.ts";
import { resolveDeviceErrorFeedback } from "./services/local-server/failures/feedback.ts";
import { installAutoHideScrollbars } from "./services/page/auto-hide-scrollbars.ts";
import { startDesktopFullScreenSync } from "./services/page/desktop-full-screen.ts";
import { startConnectionNetworkMonitor } from "./services/page/network-monitor.ts";
import { installRendererLifecycleGuard } from "./services/page/page-exit.ts";
import { observePageVisibleMetric } from "./services/page/page-visible-metric.ts";
import { performancePageHere } from "./services/performance-metrics/pages.ts";
import { letCaretRest } from "./services/page/resting-caret.ts";
import { forgetPurchasesWithSession } from "./services/payments/forget-with-session.ts";
import { standOpen } from "./stores/chat/kept/open-windows.ts";
import { startChat } from "./stores/chat/start.ts";
import { handleConnectionNetworkChange, selectIsConnected, useConnectionStore } from "./stores/connection/index.ts";
import { startBoundDevices } from "./stores/relay/index.ts";
import { startDesktopTray } from "./stores/desktop-tray/index.ts";
import { finishSignOut, initAuthStore, useAuthStore } from "./stores/auth/index.ts";
import { startWorkspace } from "./stores/workspace/index.ts";
import { desktop } from "./utils/desktop.ts";
import { initTheme } from "./utils/theme/index.ts";
import { ThemeProvider } from "./utils/theme/theme-provider.tsx";
import "./styles.css";

// What every page has running, as long as it lives.
standOpen(new Scope());
startCrashReporting();
initTheme();
followOtherWindows();
installRendererLifecycleGuard();
installAutoHideScrollbars();
letCaretRest();
document.documentElement.classList.toggle("morvane-desktop-macos", desktop()?.platform === "darwin");
startDesktopFullScreenSync();
startConnectionNetworkMonitor((change) => void handleConnectionNetworkChange(change));
explainErrorsWith(resolveDeviceErrorFeedback);
forgetPurchasesWithSession();
initAuthStore();
const role = desktop()?.window?.role ?? "browser";
observePageVisibleMetric(performancePageHere);

const router = createPageRouter();
const firstScreen = new Promise<void>((resolve) => void router.subscribe("onRendered", () => resolve()));
followAgentNavigation(router);
leaveDevicePages(router);
// The other windows show what one of these gives them.
if (["main", "detached-chat", "browser"].includes(role)) startBoundDevices();
startWorkspace();
startDesktopTray();

/** When the device comes or goes, only those are drawn anew who show it. */
const Kit = ({ children }: { children: ReactNode }) => (
  <KitProvider deviceOnline={useConnectionStore(selectIsConnected)}>{children}</KitProvider>
);

function Page() {
  // Told only once it is drawn: a new version that can't draw itself gives way to the one before.
  useEffect(() => desktop()?.reportStarted?.(), []);
  return (
    <Kit>
      <RouterProvider router={router} />
      <SessionExpiredGuard />
    </Kit>
  );
}

// Whoever isn't signed in begins there, and the router asks for it only after some steps.
if (!useAuthStore.getState().isLoggedIn) void import("./components/onboarding/welcome/welcome.tsx").catch(() => {});
await finishSignOut(async () => {
  startChat();
  (await import("./after-first-screen.ts")).followChats();
});
await startLanguage();
const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <RootCrashBoundary>
      <ThemeProvider>
        <Page />
      </ThemeProvider>
    </RootCrashBoundary>,
  );
}
// The first screen does without these. Should it fail or be slow, they don't wait for it for ever.
await waitAtMost(3000, firstScreen);
startChat();
void loadNotices();
(await import("./after-first-screen.ts")).startRest(router);
