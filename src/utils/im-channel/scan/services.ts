import { channelKindsMatch } from "../kinds.ts";
import { getPlatformConfigOrUnknown, type PlatformConfig } from "../platforms.ts";

/** What one scan sets up. Lark is Feishu on its second domain. */
export const SCAN_FIRST_SERVICES = ["feishu", "lark", "dingtalk", "wechat", "wecom"] as const;
export type ScanFirstService = (typeof SCAN_FIRST_SERVICES)[number];

export function serviceForPlatform({ id }: PlatformConfig): ScanFirstService | undefined {
  return SCAN_FIRST_SERVICES.find((service) => channelKindsMatch(service, id));
}

export const kindOfService = (service: ScanFirstService): string =>
  getPlatformConfigOrUnknown(service).apiKind ?? service;

/** On which hosts their own pages are. Where "*" stands, any name below is meant. */
export const SERVICE_HOSTS: Readonly<Record<ScanFirstService, readonly string[]>> = {
  feishu: ["open.feishu.cn", "accounts.feishu.cn", "applink.feishu.cn"],
  lark: ["open.larksuite.com", "accounts.larksuite.com", "applink.larksuite.com"],
  dingtalk: ["login.dingtalk.com", "open-dev.dingtalk.com", "oapi.dingtalk.com"],
  wecom: ["work.weixin.qq.com", "open.work.weixin.qq.com"],
  wechat: ["liteapp.weixin.qq.com", "login.weixin.qq.com"],
};
export const WECHAT_LITE_APP_HOST = "liteapp.weixin.qq.com";
export const WECHAT_BOT_HOST = "ilinkai.weixin.qq.com";
