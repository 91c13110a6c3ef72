import { expect, test } from "vitest";
import { processorTime } from "#test/support/processor-time.ts";
import { t } from "#src/i18n/chat.ts";
import {
  chatSessionViewToConversation,
  clampSessionTitle,
  parseSessionIMChannel,
  sessionBelongsToAgent,
} from "./conversation.ts";
import { stripMarkdownPreview } from "./markdown-preview.ts";
import { formatRelativeTime } from "./relative-time.ts";
import { normalizeConversationSubtitle, renderSubtitle } from "./subtitle.ts";

test("a listed session becomes a row", () => {
  const view = { id: "morvane:u1:a1:channel-wecom-bot-3", last_message: "**High** tide", updated_at: 0, created_at: 5 };
  const row = {
    id: view.id,
    agentId: "a1",
    title: t("chat:newSession"),
    lastMessage: "High tide",
    updatedAt: 5,
    isRead: true,
    isPinned: false,
    supportsPinning: false,
    imChannel: { kind: "wecom-bot", id: 3 },
  };
  expect(chatSessionViewToConversation(view, "a1", 9)).toEqual(row);
  const titled = { ...view, title: "Tides", title_source: "conversation.title", is_pinned: false, created_at: 0 };
  expect(chatSessionViewToConversation(titled, "a1", 9)).toEqual({
    ...row,
    title: "Tides",
    titleSource: "generated",
    updatedAt: 9,
    supportsPinning: true,
  });
});

test.each(["channel-slack-0", "channel-slack-", "channel--5", "channel-feishu", "xchannel-slack-1", "channel-a-1.5"])(
  "%s names no chat app",
  (tail) => expect(parseSessionIMChannel(`morvane:u:a:${tail}`)).toBeUndefined(),
);

test.each([
  ["its own", "morvane:u:a1:x", undefined, true],
  ["another agent's, though listed", "morvane:u:a2:x", [{ id: "morvane:u:a2:x", agentId: "a1" }], false],
  ["a task's that is listed", "cron_1", [{ id: "cron_1", agentId: "a1" }], true],
  ["a task's that is listed elsewhere", "cron_1", [{ id: "cron_1", agentId: "a2" }], false],
  ["a task's without a list", "cron_1", undefined, false],
  ["one that only this page knows", "conv-1", [{ id: "conv-1", agentId: "a1" }], false],
])("a session belongs to the agent: %s", (_, id, sessions, expected) => {
  expect(sessionBelongsToAgent(id, "a1", sessions)).toBe(expected);
});

const family = "👩‍👩‍👧‍👦";

test.each([
  ["a".repeat(100), "a".repeat(100)],
  [`${"a".repeat(99)}👍🏽`, "a".repeat(99)],
  [`${"a".repeat(93)} ${family}b`, "a".repeat(93)],
  [`${"a".repeat(93)}${family}b`, `${"a".repeat(93)}${family}`],
  ["   ", ""],
])("titles are cut between characters: %s", (title, expected) => {
  expect(clampSessionTitle(title)).toBe(expected);
});

test.each([
  [59_999, "justNow", 0],
  [-60_000, "justNow", 0],
  [60_000, "minutesAgo", 1],
  [25 * 3_600_000, "daysAgo", 1],
  [400 * 86_400_000, "daysAgo", 400],
] as const)("%i ms ago", (ago, key, n) => {
  expect(formatRelativeTime(1e12 - ago, 1e12)).toBe(t(`chat:relativeTime.${key}`, { n }));
  expect(formatRelativeTime(0, 1e12)).toBe("");
});

test.each([
  ["# Tides\n> quoted\n- first\n2. second", "Tides quoted first second"],
  ["**bold** and `**code**`", "bold and **code**"],
  ["2*3*4, *.md, snake_case_name, __init__ and *soft*", "2*3*4, *.md, snake_case_name, init and soft"],
  ["这是*重点*内容", "这是重点内容"],
  ["***wild*** line\nnext", "next"],
  ["H<sub>2</sub>O,<br>wet", "H2O, wet"],
  ["[a [link](https://x.org/a_(b)) ![pic](y)", "[a link pic"],
  ["```js\ncode\n```after", "after"],
  ["forged \uE0000\uE001 `real`", "forged 0 real"],
])("Markdown %j reads %j", (markdown, plain) => {
  expect(stripMarkdownPreview(markdown)).toBe(plain);
});

test("half marks of a text that was cut go, other stars stay", () => {
  const cut = "Use **bold and 2 * 3, *.md, snake_case, `code and [the link](https://exam";
  expect(stripMarkdownPreview(cut, { dangling: true })).toBe("Use bold and 2 * 3, *.md, snake_case, code and the link");
});

const fence = '```cron-summary\n{"name":"Water the plants","job_id":"j"';

test.each([
  ["the prose after a task's data", `Before\n${fence}}\n\`\`\`\nAll **wet**.`, "All wet."],
  ["the task's name when its data was cut off", `${fence},"sch`, "Water the plants"],
  ["what follows a long piece of code", `\`\`\`js\n${"run();\n".repeat(5000)}\`\`\`\nAll **done**.`, "All done."],
  [
    "nothing that is meant for the client",
    "<!-- morvane-creation-result:eyJ2 -->\nAll **right**.<!-- morvane-cre",
    "All right.",
  ],
  ["not what the agent only thought", "<think>Is it **wet**?</think>\nAll **dry**.", "All dry."],
  ["no half character at the cut", `${"x".repeat(49)}👍`, "x".repeat(49)],
])("a subtitle is %s", (_, content, expected) => {
  expect(renderSubtitle(content)).toBe(expected);
});

test.each([
  ["Error: HTTP 429: rate_limit_exceeded for key sk-1", "provider_rate_limit"],
  ["provider_timeout", "provider_timeout"],
  ["HTTP 404 means that nothing lives there.", undefined],
] as const)("the list says of %j what the open chat says", (content, code) => {
  const expected = code ? t(`chat:providerError.${code}`) : content;
  expect(normalizeConversationSubtitle(content, "heuristic")).toBe(renderSubtitle(expected));
});

test.each(["![", "[x](", "*a ", "> ", "`", "```", "__a", "[", "(("])("100,000 times %j is stripped at once", (part) => {
  const text = part.repeat(100_000 / part.length);
  expect(processorTime(() => stripMarkdownPreview(text, { dangling: true }))).toBeLessThan(1000);
});
