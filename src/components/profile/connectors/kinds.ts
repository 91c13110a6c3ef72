import type { ConnectorProvider } from "#src/services/connectors/index.ts";
import { connectorBrandKey, normalizedName } from "./brands.ts";

export type ConnectorCategory = "growth" | "knowledge" | "collaboration" | "hardware" | "other";

const GROWTH = /stripe|analytics|google.?ads|hubspot|mailchimp|revenue|marketing|growth/;
const KNOWLEDGE = /notion|drive|docs|sheets|forms|dropbox|onedrive|airtable|file|knowledge/;
const COLLABORATION = /feishu|lark|gmail|slack|discord|outlook|github|linear|jira|asana|collaboration|communication/;

export function categoryFor({
  id,
  name,
  category,
}: Pick<ConnectorProvider, "id" | "name" | "category">): ConnectorCategory {
  const normalized = normalizedName(id);
  if (normalized === "ridev_cloud") return "hardware";
  const text = `${normalized} ${name} ${category}`.toLowerCase();
  if (GROWTH.test(text)) return "growth";
  if (KNOWLEDGE.test(text)) return "knowledge";
  return COLLABORATION.test(text) ? "collaboration" : "other";
}

/** What well-known services are good for, so that it can be said in the user's language. */
const USES = {
  mail: "gmail outlook",
  calendar: "google_calendar calendly",
  notes: "notion confluence teable evernote coda yuque flomo lexiang obsidian",
  code: "github gitlab gitee cnb bitbucket",
  messages: "slack discord telegram whatsapp microsoft_teams facebook_messenger zoom wechat twilio resend",
  office: "feishu lark dingtalk wecom",
  books: "weread",
  files: "google_drive dropbox onedrive sharepoint nextcloud box weiyun nas_web_connect nas raindrop",
  photos: "google_photos",
  documents:
    "google_docs google_sheets google_forms microsoft_excel airtable tencent_docs wps_365 typeform jotform signnow tencent_wesurvey",
  tasks: "trello asana linear jira atlassian monday clickup tapd todoist basecamp",
  customers: "hubspot salesforce mailchimp klaviyo pipedrive attio apollo fxiaoke beehiiv kit clio",
  payments: "stripe square shopify gumroad quickbooks xero alpaca finviz fmp",
  media: "youtube instagram linkedin x bluesky facebook_pages wordpress ghost truthsocial contentful strapi buffer",
  maps: "amap baidu_map",
  home: "home_assistant octoprint moonraker prusalink bambu onvif dlna cast ridev_cloud",
  health: "apple_health",
  figures:
    "google_analytics google_ads google_search_console google_tag_manager meta_ads semrush ahrefs pagespeed posthog",
  design: "figma canva",
  servers:
    "aws google_cloud firebase supabase vercel netlify render sentry google_workspace_admin tencent_cloud aliyun_bailian volcengine",
  workflows: "n8n dify composio apify firecrawl powershell",
  research: "benchling dnanexus latchbio",
} as const;
export type ServiceUse = keyof typeof USES;

const useOf = new Map(
  Object.entries(USES).flatMap(([use, services]) => services.split(" ").map((id) => [id, use as ServiceUse] as const)),
);

export const serviceUse = ({ id, name }: Pick<ConnectorProvider, "id" | "name">): ServiceUse | undefined =>
  useOf.get(normalizedName(id)) ?? useOf.get(connectorBrandKey(id, name) ?? "");
