import type { Attempt } from "./connectors.ts";

/** Stands for the sign-in pages of all services that show no page of their own here. */
export const SIGN_IN_HOST = "sign-in.outside.example";

const FEISHU = {
  feishu: { application: "open.feishu.cn", account: "accounts.feishu.cn" },
  lark: { application: "open.larksuite.com", account: "accounts.larksuite.com" },
} as const;

/** Where the user signs in to the service. */
export function authorizationAddress({ service, state, userCode, needsApplication }: Attempt, cloud: string): string {
  if (service.id === "weread") return "https://weread.qq.com/#login";
  if (service.signIn === "window") return `${cloud}/sim/nas/`;
  if (service.signIn === "feishu") {
    const hosts = FEISHU[service.id as keyof typeof FEISHU];
    return needsApplication
      ? `https://${hosts.application}/page/cli?user_code=${userCode}`
      : `https://${hosts.account}/oauth/v1/device/verify?user_code=${userCode}`;
  }
  return `https://${service.id.replaceAll("_", "-")}.${SIGN_IN_HOST}/authorize?state=${state}`;
}
