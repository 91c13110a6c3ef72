import { expect, test } from "vitest";
import type { AppActivity, Message } from "#src/utils/chat/timeline/records.ts";
import { actionAttempts, cachedActionAttempts, recommendationAction, resolutionFromActionState } from "./attempts.ts";
import {
  codeSpans,
  hidePartialCreationRecommendationEnvelope,
  parseCreationRecommendationActionResult,
  parseCreationRecommendationEnvelope,
} from "./envelope.ts";

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
const payload = {
  version: 1,
  type: "creation_recommendation",
  creation_type: "task",
  title: " 每周五提醒 ",
  reason: "You ask every Friday",
  dedup_key: "friday",
  proposal_id: "p1",
  expires_at: 4_000_000_000,
  confidence: 0.9,
  evidence_turn_ids: ["", ...Array.from({ length: 10 }, (_, at) => `t${at}`)],
};
const envelope = (change = {}, fallback = "Shall I remind you?") => {
  const encoded = encode({ ...payload, ...change });
  return `<!-- morvane-creation:${encoded.slice(0, 9)}\n ${encoded.slice(9)} -->${fallback}<!-- /morvane-creation-suggest -->`;
};

test("a recommendation leaves the text and comes as a record", () => {
  const { body, recommendation } = parseCreationRecommendationEnvelope(`Done. \n\n${envelope()}\n\nBye.`);
  expect(body).toBe("Done.\n\nBye.");
  expect(recommendation).toEqual({
    version: 1,
    type: "creation_recommendation",
    creationType: "task",
    title: "每周五提醒",
    reason: "You ask every Friday",
    dedupKey: "friday",
    proposalId: "p1",
    expiresAt: 4_000_000_000,
    confidence: 0.9,
    evidenceTurnIds: ["t0", "t1", "t2", "t3", "t4", "t5", "t6", "t7"],
    actionReceipts: false,
  });
});

test.each([
  ["confidence above 1", { confidence: 1.5 }],
  ["an unknown kind", { creation_type: "app" }],
  ["a title of 161 characters", { title: "x".repeat(161) }],
  ["a newer version", { version: 2 }],
  ["a control character", { reason: "a\u0007" }],
  ["past its time", { expires_at: 1 }],
  ["a source that is no text", { source_turn_id: 7 }],
])("%s shows the text for other readers", (_, change) => {
  expect(parseCreationRecommendationEnvelope(`Done.\n${envelope(change)}`)).toEqual({
    body: "Done.\n\nShall I remind you?",
  });
});

test.each([
  ["a fenced example stays", `\`\`\`\n${envelope()}\n\`\`\``, false],
  ["inline code stays", `\`${envelope()}\``, false],
  ["an end within code doesn't count", envelope({}, "a `b").replace("suggest -->", "suggest -->`"), false],
  ["code between the comments is fine", envelope({}, "\n```\ncode\n```\n"), true],
  ["a lone backtick protects nothing", `a \` b ${envelope()}`, true],
])("%s", (_, text, isTaken) => {
  const { body, recommendation } = parseCreationRecommendationEnvelope(text, { allowExpired: true });
  expect([recommendation !== undefined, body === text]).toEqual([isTaken, !isTaken]);
});

test.each([
  ["```\na\n```\n`b` and ` alone", ["```\na\n```", "`b`"]],
  ["```\na\n```\n", ["```\na\n```"]],
])("code ends with its marks: %j", (text, code) => {
  expect(codeSpans(text).map(({ start, end }) => text.slice(start, end))).toEqual(code);
});

test("half an envelope is hidden while it streams and stays in a settled text", () => {
  const half = `Done.\n${envelope().slice(0, 60)}`;
  expect(hidePartialCreationRecommendationEnvelope(half)).toBe("Done.");
  expect(hidePartialCreationRecommendationEnvelope(`\`\`\`\n${half}`)).toBe(`\`\`\`\n${half}`);
  expect(parseCreationRecommendationEnvelope(half).body).toBe(half);
});

const outcome = (change = {}) => {
  const result = { proposal_id: "p1", action: "create", status: "accepted", ...change };
  return `<!-- morvane-creation-result:${encode({ version: 1, type: "creation_recommendation_action_result", ...result })} -->`;
};
test.each([
  [
    `Done.${outcome()}${outcome()}`,
    { body: "Done.", result: { proposalId: "p1", action: "create", status: "accepted" } },
  ],
  [`a${outcome()}b${outcome({ reason_code: "proposal_not_actionable" })}`, { body: "ab", hasConflictingResult: true }],
  [`a${outcome()}${outcome({ reason_code: "news" })}`, { body: "a", result: expect.anything() }],
  [outcome({ action: "eat" }), { body: outcome({ action: "eat" }) }],
])("results of answers", (text, expected) => {
  expect(parseCreationRecommendationActionResult(text)).toEqual(expected);
});

const answer = (action: string, more: Partial<Message> = {}, proposal_id = "p1"): Message => ({
  id: action,
  role: "user",
  content: "",
  createdAt: "",
  userStatus: "sent",
  context: [{ kind: "creation_recommendation", ref: { proposal_id, action } }],
  ...more,
});
const said = (content: string, more: Partial<Message> = {}): Message => ({
  id: content,
  role: "agent",
  content,
  createdAt: "",
  agentStatus: "done",
  ...more,
});
const step = (text: string) => ({ kind: "text", text }) as AppActivity;
const receipts = said(envelope({ action_receipts: true }));
const other = answer("dismiss", {}, "p2");

test.each<[string, Message[], boolean, string]>([
  ["just sent", [answer("create", { userStatus: "sending" })], false, "creating"],
  ["refused", [answer("create", { recommendationRejection: "gone" })], false, "idle"],
  ["nothing said yet", [answer("create")], false, "unconfirmed"],
  ["still answering", [answer("create"), said("", { agentStatus: "streaming" })], false, "unconfirmed"],
  ["an older agent replied", [said(envelope()), answer("create"), said("Done")], false, "accepted"],
  ["its reply failed", [answer("create"), said("", { agentStatus: "error" })], false, "uncertain"],
  ["a newer agent owes a result", [receipts, answer("create"), said("Done")], false, "uncertain"],
  ["and gave it", [receipts, answer("mute_session"), said(outcome({ action: "mute_session" }))], false, "muted"],
  [
    "and went on",
    [receipts, answer("create"), said("Done", { activities: [step(outcome()), step("Done")] })],
    false,
    "accepted",
  ],
  ["or refused", [receipts, answer("create"), said(outcome({ status: "rejected" }))], false, "idle"],
  ["or contradicts itself", [answer("create"), said(outcome() + outcome({ status: "rejected" }))], false, "reconcile"],
  ["the rest isn't loaded", [answer("create")], true, "reconcile"],
  ["left behind by another answer", [answer("create"), other], false, "uncertain"],
  [
    "a waiting one doesn't leave it behind",
    [answer("create"), { ...other, userStatus: "queued" }],
    false,
    "unconfirmed",
  ],
  ["a failed unmute stays muted", [answer("unmute_session", { userStatus: "failed" })], false, "muted"],
])("an answer: %s", (_, messages, hasUnloadedNewer, resolution) => {
  const [attempt] = actionAttempts(messages, hasUnloadedNewer);
  expect(resolutionFromActionState(attempt)).toBe(resolution);
});

test("only a message with exactly one readable answer carries one", () => {
  const one = answer("create");
  expect(recommendationAction(one)).toEqual({ proposalId: "p1", action: "create" });
  const unreadable = [
    { ...one, context: [...one.context!, ...one.context!] },
    answer("create", {}, " "),
    answer("eat"),
  ];
  expect([...unreadable, said("create")].map(recommendationAction)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
  const list = [one];
  expect(cachedActionAttempts(list, false)).toBe(cachedActionAttempts(list, false));
});
