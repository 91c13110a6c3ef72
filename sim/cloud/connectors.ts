import { noBody } from "../http/routes.ts";
import { cloudApiEnvelope } from "./envelopes.ts";
import { bearerOfAnyFamily, family } from "./families.ts";

/** With the state of the account's sign-in there, if there has been one. */
const SERVICES: [id: string, name: string, signIn?: "active" | "expired"][] = [
  ["gmail", "Gmail", "active"],
  ["google-calendar", "Google Calendar", "active"],
  ["notion", "Notion", "expired"],
  ["github", "GitHub"],
  ["slack", "Slack"],
  ["feishu", "飞书", "active"],
  ["dingtalk", "钉钉"],
  ["weread", "微信读书"],
  ["trello", "Trello"],
];

const provider = ([id, name, signIn]: (typeof SERVICES)[number], at: number) => {
  const connections = signIn ? [{ id: `${id}-1`, provider_id: id, account_alias: "", status: signIn, scopes: [] }] : [];
  return {
    id,
    name,
    category: "",
    auth_type: "oauth",
    capabilities: [],
    default_scopes: [],
    default_policy_enabled: true,
    status: "active",
    sort_order: at,
    connection_count: connections.length,
    connections,
  };
};

export const connectors = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", "/agent/v1/api/connectors", noBody, ({ query }, { cloud }) => {
    const isChinese = ([, name]: (typeof SERVICES)[number]) => /\p{Script=Han}/u.test(name);
    const offered = SERVICES.filter((service) => isChinese(service) === (cloud.region === "CN"));
    return { providers: offered.slice(0, Number(query.get("page_size") ?? 24)).map(provider) };
  }),
]);
