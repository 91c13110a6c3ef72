import { type ErrorComponentProps, useMatches } from "@tanstack/react-router";
import { RouteCrashView } from "#src/components/app-crash-boundary/route-crash-view.tsx";
import { RetryEntryAccess } from "#src/components/onboarding/retry-entry-access.tsx";

/** A guarded route can fail in its guard, which may be tried again, or while it renders. */
export function EntryFailed({ error }: ErrorComponentProps) {
  const inGuard = useMatches({ select: (matches) => matches.some((match) => match.error === error) });
  return inGuard ? <RetryEntryAccess /> : <RouteCrashView error={error} />;
}
