import {
  wechatAuthorizationUrl,
  WechatAuthorizationError,
  wechatCallbackCode,
  wechatWebConfig,
} from "#shared/wechat-authorization.ts";
import { Scope } from "#shared/scope.ts";
import { desktop } from "#src/utils/desktop.ts";
import { hexNonce } from "#src/utils/qcap/index.ts";
import { servedSetting } from "#src/utils/served-setting.ts";
import { runClock } from "#src/utils/clock.ts";
import { listen } from "../../page/listen.ts";
import { CALLBACK_MESSAGE } from "./wechat-callback.ts";

const WINDOW = "popup,width=520,height=640";
/** A browser doesn't tell when a window closes. */
const LOOK_EVERY = 500;

let popup: Window | null = null;

/** Lets the user confirm on WeChat's page who they are, and answers the code for the cloud. */
export async function authorizeWechat(): Promise<string> {
  const ask = desktop()?.startWechatAuth;
  if (!ask) return authorizeInPopup();
  const { code, error = "NETWORK" } = await ask();
  if (code === undefined) throw new WechatAuthorizationError(error);
  return code;
}

export function cancelWechatAuthorization(): void {
  void desktop()?.cancelWechatAuth?.();
  popup?.close();
}

/** In a plain browser WeChat calls the pages' own address, whose page hands its address over. */
async function authorizeInPopup(): Promise<string> {
  const [appId, callback] = [servedSetting("wechat-app-id"), `${location.origin}/`];
  /** Of a simulated home, which calls pages on this computer back without a certificate. */
  const simulated = servedSetting("simulated-wechat-page");
  const config = appId && simulated ? { appId, redirectUri: callback } : wechatWebConfig(appId, callback);
  const state = hexNonce(16);
  const opened = window.open(wechatAuthorizationUrl(config, state, simulated), "_blank", WINDOW);
  if (!opened) throw new WechatAuthorizationError("NETWORK");
  popup = opened;
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const life = new Scope();
  const hear = ({ origin, source, data }: MessageEvent<{ type?: unknown; url?: unknown } | undefined>) => {
    if (origin !== location.origin || source !== opened || data?.type !== CALLBACK_MESSAGE) return;
    try {
      const code = wechatCallbackCode(String(data.url), config.redirectUri, state);
      if (code !== null) resolve(code);
    } catch (error) {
      reject(error);
    }
  };
  listen(life, window, "message", hear);
  life.add(runClock(LOOK_EVERY, () => opened.closed && reject(new WechatAuthorizationError("CANCELLED"))));
  life.add(() => opened.close());
  return promise.finally(() => life.end());
}
