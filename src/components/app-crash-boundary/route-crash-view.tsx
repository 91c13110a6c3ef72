import { type ErrorComponentProps, useMatches } from "@tanstack/react-router";
import { type ErrorInfo, useSyncExternalStore } from "react";
import { Listeners } from "#shared/listeners.ts";
import { captureRenderCrash } from "../../services/crash-reporting/index.ts";
import { AppCrashView } from "./app-crash-view.tsx";
import type { Crash } from "./crash-report.ts";

type Captured = Pick<Crash, "error" | "eventId" | "componentStack">;

let lastCrash: Captured | undefined;
const listeners = new Listeners();

/** The router's handler for render errors. The crash screen is up by then and follows. */
export function captureRouteCrash(error: unknown, info: ErrorInfo): void {
  lastCrash = { error, eventId: captureRenderCrash(error, info), componentStack: info.componentStack ?? undefined };
  listeners.tell();
}

export const subscribeRouteCrash = listeners.add;

/** The router's error screen: one page crashed, the rest goes on. */
export function RouteCrashView({ error, info }: { error: unknown; info?: ErrorComponentProps["info"] }) {
  const captured = useSyncExternalStore(subscribeRouteCrash, () => lastCrash);
  const routeId = useMatches({ select: (matches) => matches.at(-1)?.routeId });
  const told = captured?.error === error ? captured : info;
  return <AppCrashView {...told} error={error} routeId={routeId} />;
}
