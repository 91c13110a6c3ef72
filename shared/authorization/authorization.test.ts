import { expect, onTestFinished, test, vi } from "vitest";
import { allowHostedStarts, normalizeOrNull, normalizeOfficialLink, officialHostMatches } from "./allowed-addresses.ts";
import { validateConnectorAuthorizationLaunch } from "./connector-launch.ts";
import {
  inspectExternalAuthorizationUrl,
  MAX_LOGGED_URL,
  onAuthorizationUrlRejected,
  redactForDisk,
} from "./refused-addresses.ts";

const start = "abcdefghij_-0123";
allowHostedStarts("start.example.com");
const web = (link: string) => `https://web.telegram.org/k/?zl=a_1#?tgaddr=${encodeURIComponent(link)}`;

/** Each address with the form in which it opens; null is refused. True: as it was given. */
const ADDRESSES: [address: unknown, opens: true | string | null][] = [
  [`https://t.me/my_bot?start=${start}`, true],
  [` HTTPS://T.ME:443/my_bot?start=${start} `, `https://t.me/my_bot?start=${start}`],
  [`https:\\\\t.me\\my_bot?start=${start}`, `https://t.me/my_bot?start=${start}`],
  [`https://t.me/my_bot?start=${"a".repeat(64)}`, true],
  [`https://t.me/my_bot?start=${"a".repeat(65)}`, null],
  [`https://t.me/my_bot?start=${"a".repeat(15)}`, null],
  [`https://t.me:8443/my_bot?start=${start}`, null],
  [`https://me:pw@t.me/my_bot?start=${start}`, null],
  [`https://t.me/my_bot?start=${start}#a`, null],
  [`https://t.me/my_bot?start=${start}&start=${start}`, null],
  [`https://t.me/my_bot/more?start=${start}`, null],
  [`https://т.me/my_bot?start=${start}`, null],
  [`https://t.me.evil.example/my_bot?start=${start}`, null],
  [`https://t.me./my_bot?start=${start}`, null],
  [`http://t.me/my_bot?start=${start}`, null],
  ["https://start.example.com/im/hosted/slack/start?state=a1", true],
  ["https://start.example.com/agent-callback/im/hosted/slack/start?state=a1", true],
  ["https://start.example.com/im/hosted/slack/start?state=a1&state=b2", null],
  ["https://start.example.com/im/hosted/slack/start?state=", null],
  ["https://start.example.com/im/hosted/slack/other?state=a1", null],
  ["https://start.example.com:8443/im/hosted/slack/start?state=a1", null],
  ["https://me:pw@start.example.com/im/hosted/slack/start?state=a1", null],
  ["https://other.example.com/im/hosted/slack/start?state=a1", null],
  ["tg://resolve?domain=my_bot", true],
  ["tg://resolve?domain=my_bot&start=a-b", true],
  ["tg://resolve?start=a&domain=my_bot", null],
  ["tg://resolve?domain=my_bot&start=a&x=1", null],
  ["tg://Resolve?domain=my_bot", null],
  ["tg://resolve/x?domain=my_bot", null],
  ["tg://join?domain=my_bot", null],
  [web("tg://resolve?domain=my_bot&start=a"), true],
  [web("tg://resolve?domain=my_bot&start=a&x=1"), null],
  [web("javascript:alert(1)"), null],
  ["https://web.telegram.org/k/?zl=a_1", null],
  ["https://wa.me/1234567", true],
  ["https://wa.me/123456789012345", true],
  ["https://wa.me/123456", null],
  ["https://wa.me/1234567890123456", null],
  ["https://wa.me/01234567", null],
  ["https://wa.me/1234567?text=a", null],
  ["https://developers.facebook.com/apps/", true],
  ["https://developers.facebook.com/apps/?a=1", null],
  ["https://slack.com/oauth/v2/authorize?client_id=1&state=2", true],
  ["https://slack.com/oauth/authorize?client_id=1", null],
  ["https://slack.com./oauth/v2/authorize", null],
  ["https://evil.example\\@slack.com/oauth/v2/authorize", null],
  ["https://slack.com@evil.example/oauth/v2/authorize", null],
  ["https://api.slack.com/apps?new_app=1", true],
  ["https://api.slack.com/apps?manifest_json=%7B%7D&new_app=1", true],
  ["https://api.slack.com/apps?new_app=1&new_app=1", null],
  ["https://api.slack.com/apps?new_app=1&manifest_json=", null],
  ["https://api.slack.com/apps?new_app=1&other=1", null],
  ["https://api.slack.com/apps", null],
  ["https://api.slack.com/apps/A0B/install-on-team", true],
  ["https://api.slack.com/apps/A1/install-on-team", null],
  ["https://api.slack.com/apps/A0B/install-on-team?a=1", null],
  ["https://discord.com/oauth2/authorize?client_id=1", true],
  ["https://discord.com/oauth2/authorize/", null],
  ["https://accounts.feishu.cn/open-apis/authen/v1/authorize?app_id=1", true],
  ["https://accounts.feishu.cn:444/open-apis", null],
  ["https://example.com/", null],
  ["javascript:alert(document.cookie)", null],
  ["data:text/html,<script>1</script>", null],
  ["file:///etc/passwd", null],
  ["", null],
  [undefined, null],
  [{ href: "https://wa.me/1234567" }, null],
  // 4,096 letters or fewer, but more bytes.
  [`https://slack.com/oauth/v2/authorize?a=${"é".repeat(2048)}`, null],
];

test.each(ADDRESSES)("%s opens: %s", (address, opens) => {
  expect(normalizeOrNull(address)).toBe(opens === true ? address : opens);
});

test.each([
  ["sub.feishu.cn", [" .FEISHU.cn"], true],
  ["feishu.cn", [".feishu.cn"], false],
  ["notfeishu.cn", [".feishu.cn", "feishu.cn"], false],
  [" Feishu.CN ", ["feishu.cn"], true],
  ["", ["", "."], false],
  ["anything.example", ["."], false],
])("the host %j belongs to %j: %s", (host, allowed, expected) => {
  expect(officialHostMatches(host, allowed)).toBe(expected);
  if (expected) expect(normalizeOfficialLink(`https://${host.trim()}:1/A`, allowed)).toContain(":1/A");
});

test("a refusal reaches whoever listens, whatever the others do, and without the bot's start", () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warned.mockRestore());
  const heard: unknown[] = [];
  const offs = [
    onAuthorizationUrlRejected(() => {
      throw new Error("broken");
    }),
    onAuthorizationUrlRejected((rejection) => heard.push(rejection)),
  ];
  const refused = inspectExternalAuthorizationUrl("https://t.me/b?x=1&START=hidden#a");
  inspectExternalAuthorizationUrl({});
  inspectExternalAuthorizationUrl("x".repeat(MAX_LOGGED_URL + 1));
  for (const off of offs) off();
  inspectExternalAuthorizationUrl("https://nobody.example/");
  expect(refused).toEqual({ url: null, rejectionReferenceId: expect.stringMatching(/^auth-url-[0-9a-z]+-[0-9a-z]+$/) });
  expect(heard).toMatchObject([
    { referenceId: refused.rejectionReferenceId, host: "t.me", rawValue: "https://t.me/b?x=1&START=[redacted]#a" },
    { host: null, rawValue: "<object>" },
    { host: null, rawValue: `${"x".repeat(MAX_LOGGED_URL)}…` },
  ]);
});

test.each([
  ["https://me:pw@a.example:81/p/q?a=1&b=2&a=3#frag", "https://a.example:81/p/q?a=<redacted>&b=<redacted>#<redacted>"],
  ["twelve chars", "<unparseable, 12 chars>"],
  ["javascript:alert('secret')", "javascript:<redacted>"],
])("%s is noted as %s", (address, noted) => {
  expect(redactForDisk(address)).toBe(noted);
});

const fallback = "https://accounts.feishu.cn/open-apis/authen/v1/authorize?app_id=1&state=a b";
const app = (host: string, query: Record<string, string> = {}) =>
  `https://${host}/client/web_url/open?${new URLSearchParams({ mode: "window", url: fallback, ...query })}`;
const browser = {
  version: 1,
  adapter: "external_browser",
  strategy: "standard_oauth",
  fallback_url: "https://a.example/",
};
const assisted = {
  version: 1,
  adapter: "feishu_applink",
  strategy: "native_client_assisted",
  preferred_url: app("applink.feishu.cn"),
  fallback_url: fallback,
};

test.each<[what: string, record: unknown, accepted: object | null]>([
  ["for the browser", browser, browser],
  ["for Feishu's program", assisted, { ...assisted, clientProtocol: "feishu://applink" }],
  ["with a key too many", { ...browser, more: 1 }, null],
  ["with its version as text", { ...browser, version: "1" }, null],
  ["for the browser with another address", { ...browser, preferred_url: null }, null],
  ["with another strategy", { ...browser, strategy: "native_client_assisted" }, null],
  ["over http", { ...browser, fallback_url: "http://a.example/" }, null],
  ["with a script", { ...browser, fallback_url: "javascript:alert(1)" }, null],
  ["with two different pages", { ...assisted, fallback_url: `${fallback}2` }, null],
  ["with Lark's program for Feishu's page", { ...assisted, preferred_url: app("applink.larksuite.com") }, null],
  ["with a third parameter", { ...assisted, preferred_url: app("applink.feishu.cn", { x: "1" }) }, null],
  ["with a program of somebody else", { ...assisted, preferred_url: app("applink.evil.example") }, null],
])("a launch record %s", (_, record, accepted) => {
  expect(validateConnectorAuthorizationLaunch(record)).toEqual(accepted);
});
