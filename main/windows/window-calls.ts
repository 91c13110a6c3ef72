import type { Caller, ShellWindow } from "#platform/shell.ts";
import { onboardingCalls, windowCalls } from "#shared/bridge/window-calls.ts";
import type { Serve } from "../bridge/serve.ts";
import { MainWindow, type MainWindowSurroundings } from "./main-window.ts";

/** The main window with everything that its page may ask of it. A window that was replaced asks in vain. */
export function mainWindowWithCalls(serve: Serve, around: Omit<MainWindowSurroundings, "events">): MainWindow {
  const isMain = ({ window }: Caller) => window === main.current;
  const act = (action: string) => (caller: Caller) => isMain(caller) && handleMainWindowAction(caller.window, action);

  const { onMaximizedChanged, onFullScreenChanged, onPutAway } = serve(windowCalls, {
    minimize: act("minimize"),
    toggleMaximize: act("toggle-maximize"),
    close: act("close"),
    comeForward: (caller) => isMain(caller) && main.focus(),
    isMaximized: act("is-maximized"),
    isFullScreen: (caller) => isMain(caller) && caller.window.state.mode === "full-screen",
    openGuideWindow: (intent, caller) => isMain(caller) && main.openGuideWindow(intent),
    openWorkspaceWindow: (path, caller) => isMain(caller) && main.openWorkspaceWindow(path),
    takeGuideHandoff: (caller) => (isMain(caller) ? main.handoffs.takeGuideIntent() : null),
    setGuideCompact: (compact, caller) => isMain(caller) && main.setGuideCompact(compact),
  });
  const { onOnboardingGlassChanged } = serve(onboardingCalls, {
    setOnboardingPresentation: (presentation, pageDrawsShadow, caller) => {
      if (!isMain(caller)) return false;
      const isDone = main.setPresentation(presentation, pageDrawsShadow);
      // Its first screen stands by then.
      caller.window.painted();
      return isDone;
    },
    isOnboardingGlassEnabled: (caller) => isMain(caller) && (main.onboarding?.isGlassEnabled() ?? false),
    setOnboardingIntroCard: (card, caller) => isMain(caller) && (main.onboarding?.setIntroCard(card) ?? false),
  });
  const main = new MainWindow({
    ...around,
    events: { onMaximizedChanged, onFullScreenChanged, onPutAway, onOnboardingGlassChanged },
  });
  return main;
}

/** True after acting. Any other action asks whether the window is maximised. */
export function handleMainWindowAction(window: ShellWindow, action: string): boolean {
  if (window.closed) return false;
  const isMaximized = window.state.mode === "maximized";
  switch (action) {
    case "minimize":
      window.setMode("minimized");
      return true;
    case "close":
      void window.close();
      return true;
    case "toggle-maximize":
      if (!window.looks.maximizable) return false;
      window.setMode(isMaximized ? "normal" : "maximized");
      return true;
    default:
      return isMaximized;
  }
}
