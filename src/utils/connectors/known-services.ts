/** Services that agents know by name, also while the catalogue can't be read. */
const KNOWN =
  "ahrefs airtable aliyun_bailian alpaca amap apify apollo apple_health asana atlassian attio aws baidu_map bambu beehiiv benchling bluesky buffer calendly canva cast clickup clio cnb composio confluence contentful dify dingtalk discord dlna dnanexus dropbox facebook_messenger facebook_pages feishu feishu_lark figma finviz firebase firecrawl flomo fmp fxiaoke ghost gitee github gitlab gmail google_ads google_analytics google_calendar google_cloud google_docs google_drive google_forms google_photos google_search_console google_sheets google_tag_manager google_workspace_admin gumroad home_assistant hubspot instagram jira jotform kit klaviyo lark latchbio lexiang linear linkedin mailchimp meta_ads microsoft_excel microsoft_teams monday moonraker n8n nas nas-web-connect netlify nextcloud notion obsidian octoprint onedrive onvif outlook pagespeed pipedrive posthog powershell prusalink quickbooks render resend ridev_cloud salesforce semrush sentry sharepoint shopify signnow slack square strapi stripe supabase tapd teable telegram tencent_cloud tencent_docs tencent_wesurvey truthsocial twilio typeform vercel volcengine wechat wecom weiyun weread whatsapp wordpress wps_365 x xero youtube yuque zoom".split(
    " ",
  );
/** The longest first: "google_ads" isn't "google". */
const BY_LENGTH = KNOWN.toSorted((a, b) => b.length - a.length);
const IDS = new Set(KNOWN);

/** Clouds write "google-calendar", tools "google_calendar". */
const spelling = (id: string) => id.trim().toLowerCase().replaceAll("-", "_");
const SPELLINGS = new Set(KNOWN.map(spelling));

export const isKnownService = (id: string): boolean => IDS.has(id) || SPELLINGS.has(spelling(id));

/** The cloud knows a NAS by the way in which it is signed in to, and agents' tools don't. */
const bareName = (id: string) => spelling(id).replace(/^nas_web_connect$/, "nas");
export const isSameService = (one: string, other: string): boolean => bareName(one) === bareName(other);

/** The service whose name a tool begins with. */
export const serviceOfToolName = (tool: string): string | undefined =>
  BY_LENGTH.find((id) => tool.length > id.length + 1 && tool.startsWith(`${id}_`));

const SPELT: Record<string, string> = {
  aliyun_bailian: "Alibaba Cloud Bailian",
  aws: "AWS",
  baidu_map: "Baidu Maps",
  clickup: "ClickUp",
  dingtalk: "DingTalk",
  github: "GitHub",
  gitlab: "GitLab",
  hubspot: "HubSpot",
  linkedin: "LinkedIn",
  nas_web_connect: "NAS",
  nas: "NAS",
  onedrive: "OneDrive",
  quickbooks: "QuickBooks",
  sharepoint: "SharePoint",
  tencent_wesurvey: "Tencent Survey",
  wechat: "WeChat",
  wecom: "WeCom",
  weread: "WeRead",
  wordpress: "WordPress",
  youtube: "YouTube",
};

/** "google_calendar" reads "Google Calendar". */
export function serviceLabel(id: string): string {
  const normalized = spelling(id);
  if (Object.hasOwn(SPELT, normalized)) return SPELT[normalized] ?? id;
  return normalized.replace(
    /(?:^|(?<!_)_+)(\p{L})/gu,
    (_, letter: string, at: number) => (at ? " " : "") + letter.toUpperCase(),
  );
}

/** The cloud calls some services by their Chinese names alone. Whoever reads another language gets the other one. */
export const nameInLanguage = (id: string, name: string, language: string): string =>
  isKnownService(id) && /\p{Script=Han}/u.test(name) && !language.startsWith("zh") ? serviceLabel(id) : name;
