import { Component, type ErrorInfo, type ReactNode } from "react";
import { captureRenderCrash } from "../../services/crash-reporting/index.ts";
import { AppCrashView } from "./app-crash-view.tsx";
import type { Crash } from "./crash-report.ts";

/** Shows the crash screen instead of a blank window until the page is loaded again. */
export class RootCrashBoundary extends Component<{ children: ReactNode }, { crash: Crash | undefined }> {
  override state: { crash: Crash | undefined } = { crash: undefined };

  static getDerivedStateFromError(error: unknown): { crash: Crash } {
    return { crash: { error } };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    const eventId = captureRenderCrash(error, info);
    this.setState({ crash: { error, eventId, componentStack: info.componentStack ?? undefined } });
  }

  override render(): ReactNode {
    return this.state.crash ? <AppCrashView {...this.state.crash} /> : this.props.children;
  }
}
