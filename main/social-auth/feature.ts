import { socialCalls } from "#shared/bridge/social-calls.ts";
import { SOCIAL_SETTINGS } from "#shared/cloud-addresses.ts";
import { WechatAuthorizationError, wechatWebConfig } from "#shared/wechat-authorization.ts";
import { connectorScheme } from "../connectors/callback-address.ts";
import { openOwnAddresses } from "../connectors/own-scheme.ts";
import type { Feature } from "../host.ts";
import { CallbackWindow } from "../windows/callback-window.ts";
import { GoogleAuthorization } from "./google-authorization.ts";
import { askWechat } from "./wechat-authorization.ts";

export const socialAuth: Feature = (host) => {
  const { serve, shell, outside, settings, edition } = host;
  const { googleClientId, googleAuthorizePage, wechatAppId, wechatCallback, wechatAuthorizePage } = SOCIAL_SETTINGS;
  const google = new GoogleAuthorization({
    clientId: settings[googleClientId] ?? "",
    authorizePage: settings[googleAuthorizePage],
    scheme: async () => ((await openOwnAddresses(host)) ? connectorScheme(edition) : undefined),
    openInBrowser: (address) => outside.openExternalChecked(address),
  });
  const wechat = new CallbackWindow(shell.sessions, 640);

  serve(socialCalls, {
    startGoogleAuth: (loginHint, { page }) => google.start(page.life, loginHint),
    cancelGoogleAuth: () => google.cancel(),
    startWechatAuth: async ({ page }) => {
      try {
        const config = wechatWebConfig(settings[wechatAppId], settings[wechatCallback]);
        return { code: await askWechat(wechat, page.life, config, settings[wechatAuthorizePage]) };
      } catch (error) {
        if (error instanceof WechatAuthorizationError) return { error: error.code };
        throw error;
      }
    },
    cancelWechatAuth: () => wechat.cancel(),
  });
};
