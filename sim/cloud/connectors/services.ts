/** How a service is signed in to. "feishu" first makes an application, then shows a code. */
type SignIn = "oauth" | "feishu" | "window" | "device";

export type Service = {
  id: string;
  name: string;
  category: string;
  description: string;
  signIn: SignIn;
  /** Tools that agents get with an account. */
  tools: string[];
};

/** What the cloud can connect: one kind a line, each service with its id where that isn't its name. */
const KINDS: [category: string, description: string, tools: string, services: string][] = [
  ["communication", "Mail", "search_mail,read_mail,send_mail", "Gmail,Outlook"],
  ["productivity", "Calendars and appointments", "list_events,create_event", "Google Calendar,Calendly"],
  ["knowledge", "Notes and pages", "search_pages,read_page,create_page", "Notion,Confluence,Teable,Evernote,Coda"],
  ["development", "Code and issues", "search_code,list_issues,create_issue", "GitHub,GitLab,Gitee,CNB,Bitbucket"],
  [
    "communication",
    "Messages and channels",
    "search_messages,send_message",
    "Slack,Discord,Telegram,WhatsApp,Microsoft Teams,Facebook Messenger,Twilio,Zoom,Resend",
  ],
  ["collaboration", "Messages, documents and calendars", "search_documents,send_message", "飞书=feishu,Lark"],
  [
    "collaboration",
    "消息、文档与日程",
    "search_documents,send_message",
    "钉钉=dingtalk,企业微信=wecom,微信=wechat,腾讯文档=tencent_docs,腾讯问卷=tencent_wesurvey,乐享=lexiang,语雀=yuque,WPS 365=wps_365,微云=weiyun,纷享销客=fxiaoke,浮墨笔记=flomo",
  ],
  ["knowledge", "Books and highlights", "list_books,read_highlights", "微信读书=weread"],
  ["knowledge", "Notes on this computer", "search_notes,read_note", "Obsidian"],
  [
    "documents",
    "Files and folders",
    "search_files,read_file,save_file",
    "Google Drive,Dropbox,OneDrive,SharePoint,Nextcloud,Box,Raindrop",
  ],
  ["hardware", "Files of a storage device at home", "search_files,read_file", "NAS=nas-web-connect"],
  ["documents", "Photos and albums", "search_photos", "Google Photos"],
  [
    "documents",
    "Documents and tables",
    "read_document,write_document",
    "Google Docs,Google Sheets,Google Forms,Microsoft Excel,Airtable,Typeform,Jotform,signNow",
  ],
  [
    "productivity",
    "Tasks and projects",
    "list_tasks,create_task",
    "Trello,Asana,Linear,Jira,Atlassian,Monday,ClickUp,TAPD,Todoist,Basecamp",
  ],
  [
    "marketing",
    "Customers and campaigns",
    "list_contacts,create_campaign",
    "HubSpot,Salesforce,Mailchimp,Klaviyo,Pipedrive,Attio,Apollo,beehiiv,Kit,Ghost,Buffer,Clio",
  ],
  [
    "analytics",
    "Visits, searches and advertising",
    "run_report",
    "Google Analytics,Google Ads,Google Search Console,Google Tag Manager,Meta Ads,Semrush,Ahrefs,PageSpeed,PostHog",
  ],
  [
    "finance",
    "Payments and books",
    "list_payments,create_invoice",
    "Stripe,Square,Shopify,Gumroad,QuickBooks,Xero,Alpaca,Finviz,FMP",
  ],
  [
    "media",
    "Posts, videos and playlists",
    "search_posts,publish_post",
    "YouTube,Instagram,LinkedIn,X,Bluesky,Facebook Pages,Truth Social=truthsocial,WordPress,Contentful,Strapi",
  ],
  ["design", "Drawings and templates", "read_design", "Figma,Canva"],
  [
    "cloud",
    "Servers and deployments",
    "list_services,read_logs",
    "AWS,Google Cloud,Firebase,Supabase,Vercel,Netlify,Render,Sentry,Google Workspace Admin,腾讯云=tencent_cloud,阿里云百炼=aliyun_bailian,火山引擎=volcengine",
  ],
  ["automation", "Workflows", "run_workflow", "n8n,Dify,Composio,Apify,Firecrawl,PowerShell"],
  [
    "home",
    "Things at home",
    "list_devices,switch_device",
    "Home Assistant,OctoPrint,Moonraker,PrusaLink,Bambu,ONVIF,DLNA,Cast,Ridev Cloud",
  ],
  ["science", "Research and laboratories", "search_records", "Benchling,DNAnexus,LatchBio"],
  ["travel", "Maps and ways", "find_place,plan_route", "高德地图=amap,百度地图=baidu_map"],
  ["health", "Activity and sleep", "read_activity", "Apple Health"],
];

const SIGN_INS: Record<string, SignIn> = {
  feishu: "feishu",
  lark: "feishu",
  weread: "window",
  "nas-web-connect": "window",
  obsidian: "device",
};

const idOf = (name: string) => name.toLowerCase().replaceAll(/[^a-z0-9]+/g, "-");

export const SERVICES: readonly Service[] = KINDS.flatMap(([category, description, tools, services]) =>
  services.split(",").map((entry) => {
    const [name = "", id = idOf(name)] = entry.split("=");
    return { id, name, category, description, signIn: SIGN_INS[id] ?? "oauth", tools: tools.split(",") };
  }),
);
