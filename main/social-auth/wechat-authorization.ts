import { randomBytes } from "node:crypto";
import type { Scope } from "#shared/scope.ts";
import {
  wechatAuthorizationUrl,
  WechatAuthorizationError,
  wechatCallbackCode,
  type WechatWebConfig,
} from "#shared/wechat-authorization.ts";
import type { CallbackWindow } from "../windows/callback-window.ts";

/** Shows WeChat's page and answers the code for the cloud. */
export async function askWechat(
  window: CallbackWindow,
  owner: Scope,
  { appId, redirectUri }: WechatWebConfig,
  page: string | undefined,
): Promise<string> {
  const state = randomBytes(32).toString("hex");
  const address = wechatAuthorizationUrl({ appId, redirectUri }, state, page);
  const read = (wanted: string) => wechatCallbackCode(wanted, redirectUri, state) ?? undefined;
  const code = await window.show(owner, address, read).catch((cause: unknown) => {
    throw cause instanceof WechatAuthorizationError ? cause : new WechatAuthorizationError("NETWORK", { cause });
  });
  if (code === undefined) throw new WechatAuthorizationError("CANCELLED");
  return code;
}
