/** The services that have a logo, each with a file below "profile/connectors/figma/". */
const WITH_LOGO = new Set(
  "airtable aliyun_bailian apify apple_health asana atlassian aws baidu_map bambu bluesky buffer calendly cast clickup composio confluence contentful custom_mcp dify discord dlna dropbox facebook_messenger facebook_pages figma firebase firecrawl ghost gitee github gitlab gmail google_ads google_analytics google_calendar google_cloud google_docs google_drive google_forms google_photos google_search_console google_sheets google_tag_manager google_workspace_admin gumroad home_assistant hubspot instagram jira kit linear linkedin mailchimp meta_ads monday n8n netlify nextcloud notion obsidian octoprint pagespeed posthog quickbooks render resend semrush sentry shopify slack square strapi stripe supabase telegram twilio typeform vercel wechat weread whatsapp wordpress x xero youtube zoom".split(
    " ",
  ),
);
/** What the cloud calls some of them. */
const OTHER_NAMES: Record<string, string> = {
  aliyun: "aliyun_bailian",
  mcp: "custom_mcp",
  x_twitter: "x",
  twitter: "x",
  google_mail: "gmail",
  googlecalendar: "google_calendar",
};

/** One spelling for all ways in which a name is written. */
export const normalizedName = (text: string): string =>
  text
    .trim()
    .toLowerCase()
    .replaceAll("&", " and ")
    .replaceAll(/[^a-z0-9]+/g, "_")
    .replaceAll(/^_+|_+$/g, "");

/** The logo of a service, by its id or else by its name. */
export function connectorBrandKey(providerId: string, name = ""): string | undefined {
  for (const text of [providerId, name]) {
    if (!text) continue;
    const normalized = normalizedName(text);
    const key = Object.hasOwn(OTHER_NAMES, normalized) ? OTHER_NAMES[normalized] : normalized;
    if (key !== undefined && WITH_LOGO.has(key)) return key;
    if (text.includes("微信读书")) return "weread";
  }
  return undefined;
}

/** Messengers have one sign wherever they are shown. */
const MESSENGER_SIGNS: Record<string, string> = {
  feishu: "feishu",
  lark: "feishu",
  dingtalk: "dingtalk",
  wecom: "wechat-work",
};

/** The file of a service's logo among the pictures. */
export function connectorLogo(providerId: string, name: string): string | undefined {
  const key = connectorBrandKey(providerId, name);
  if (key) return `profile/connectors/figma/${key}.svg`;
  const id = normalizedName(providerId);
  return Object.hasOwn(MESSENGER_SIGNS, id) ? `im/${MESSENGER_SIGNS[id]}.svg` : undefined;
}
