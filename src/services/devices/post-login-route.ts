import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import { listBindings } from "./bindings.ts";

export type PostLoginRoute = "/onboarding/setup" | "/workspace/chat";

/** The first page after a sign-in. The workspace also works without the cloud, so that is where every doubt leads. */
export async function pickPostLoginRoute(): Promise<{ to: PostLoginRoute }> {
  const { check } = standingNow();
  // The first screen does without it: only a start or a sign-in decides.
  const decide = async () => {
    const { needsSetup, resolveCloudHostAccessWithinBudget } = await import("../cloud-hosts/access.ts");
    return needsSetup((await resolveCloudHostAccessWithinBudget(listBindings)).access);
  };
  const isForSetup = await decide().catch((error: unknown) => {
    if (error instanceof SessionBoundaryError) throw error;
    return false;
  });
  check();
  return { to: isForSetup ? "/onboarding/setup" : "/workspace/chat" };
}
