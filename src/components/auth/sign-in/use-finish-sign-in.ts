import { useRouter } from "@tanstack/react-router";
import type { Region } from "#shared/cloud-protocol.ts";
import { t } from "#src/i18n/auth.ts";
import { enterAccount } from "#src/components/onboarding/enter-device.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { pickPostLoginRoute } from "#src/services/devices/index.ts";
import { forgetSentCode, type LoginMethod, rememberAuthIdentifier, useAuthStore } from "#src/stores/auth/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";

/** Completes a sign-in whose tokens are stored, and leads to the page that was asked for or that fits the account. */
export function useFinishSignIn(region: Region, redirectTo: string | undefined) {
  const router = useRouter();
  return async (method: LoginMethod, identifier = ""): Promise<void> => {
    forgetSentCode();
    if (identifier) rememberAuthIdentifier(region, identifier);
    useAuthStore.getState().login(method);
    // The router gives pages also what their route refused to read.
    const asked = safeWorkspaceRedirect(redirectTo);
    if (asked !== undefined) router.history.replace(asked);
    else {
      const { to } = await pickPostLoginRoute();
      if (to === "/workspace/chat") await enterAccount(router);
      else await router.navigate({ to, replace: true });
    }
    if (!tokenStorage.outlivesRestart()) notify.info(t("auth:notKept"));
  };
}
