import { desktop } from "#src/utils/desktop.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { aiAccess } from "./ai-access.ts";
import { getAiAccessToken } from "./ai-session.ts";
import { refreshTokenViaAuthProxy } from "./device-tokens.ts";

/** Renews tokens for the windows that may not do so themselves. */
export function renewForOtherWindows(): void {
  const { onTokenWanted, giveToken } = desktop()?.auth ?? {};
  onTokenWanted?.(({ id, kind }) => {
    const renew = async () => {
      if (kind === "ai") {
        await getAiAccessToken();
        const { token } = aiAccess();
        return token ? { token: token.text, expiresAt: token.expiresAt } : null;
      }
      const renewed = await refreshTokenViaAuthProxy();
      return renewed ? { token: renewed.access_token, expiresAt: Date.now() + tokenStorage.expiresIn() * 1000 } : null;
    };
    renew().then(
      (token) => giveToken?.(id, token),
      () => giveToken?.(id, null),
    );
  });
}
