import { dictionary, isRecord, list, plainRecord, readJson, record, text } from "#shared/readers.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import type { Device } from "../device.ts";
import { meetingsOf, type StoredMeeting } from "../meetings/meeting-store.ts";
import { seededTitle } from "../meetings/seeded-meetings.ts";
import { talkOf } from "../meetings/usual-talks.ts";
import type { Step } from "../scenario/steps.ts";
import { looked, type Skill } from "./parts.ts";
import { hasWord, listed, momentOf, type Question, say, shareOf } from "./question.ts";
import { spanOf } from "./spans.ts";

const ABOUT =
  /\b(?:meetings?|recordings?|recorded|minutes of|transcripts?|decided?|decisions?|agreed|to-?dos?|action items?|conference|evening class|committee|promis\w*)\b|会议|开会|开[了过]几[次场个]会|会上|决定|纪要|录音|待办|家长会/;
const SAID = /\b(?:said|say|says|mention\w*|talk\w* about|discuss\w*)\b|说|提到|讨论|谈到/;
const OWN_WORDS =
  /^(?:meet|meetings?|record|recordings?|minutes?|transcripts?|decid\w*|decision|agreed?|to-?do|action|item|promis\w*|said|mention\w*|talk\w*|discuss\w*|会议|开会|决定|纪要|录音|待办|提到|讨论|谈到|内容|.{0,4}开|几[次场个]会|summar\w*|total|count|week|month|year)$/;
const MOST_SHOWN = 5;

const segments = list(record({ speaker: text(), text: text() }));

type Found = { meeting: StoredMeeting; share: number };

/** What can be searched without writing down thousands of meetings: titles, reports, and what was said where it is kept. */
const storedText = (device: Device, meeting: StoredMeeting): string => {
  const talk = meeting["segments_json"] ? undefined : talkOf(seededTitle(meeting.id));
  return ["title", "summary_overall", "report_json", "transcript_text", "speaker_names"]
    .map((name) => (typeof meeting[name] === "string" ? meeting[name] : ""))
    .concat(talk ? JSON.stringify(inLanguageOf(device, talk)) : "")
    .join("\n");
};

function found({ device, asked, now }: Question, words: readonly string[]): Found[] {
  const store = meetingsOf(device);
  const span = spanOf({ asked, now });
  const about = words.filter((word) => !OWN_WORDS.test(word) && !span?.said.includes(word));
  const within = store.list().filter(({ created_at }) => {
    const at = Date.parse(created_at);
    return !span || (at >= span.from && at < span.to);
  });
  if (!about.length) return within.map((meeting) => ({ meeting, share: 1 }));
  const all = within.map((meeting) => {
    const title = store.titleOf(meeting).toLowerCase();
    const inTitle = shareOf(about, title) * (about.every((word) => title.includes(word)) ? 1.01 : 0.95);
    return { meeting, share: Math.max(inTitle, shareOf(about, storedText(device, meeting))) };
  });
  const best = Math.max(0, ...all.map(({ share }) => share));
  const fitting = best >= 0.5 ? all.filter(({ share }) => share >= best - 0.02) : [];
  // One that is about it comes before those in which it was mentioned.
  return fitting.toSorted((a, b) => b.share - a.share);
}

const titles = (rows: unknown, name: string, of: (row: Record<string, unknown>) => string): string[] =>
  (Array.isArray(rows) ? rows.filter(isRecord) : []).flatMap((row) => (typeof row[name] === "string" ? [of(row)] : []));

/** What a report has under these headings. */
function told(question: Question, report: Record<string, unknown>): string {
  const { asked } = question;
  const wantsTasks = /to-?do|action|task|promis|\bdo we have to\b|待办|要做/.test(asked);
  const wantsDecisions = /decid|decision|agree|决定/.test(asked);
  const part = (title: string, rows: string[]) =>
    rows.length ? `\n\n**${title}**\n${rows.map((row) => `- ${row}`).join("\n")}` : "";
  const decisions = titles(report["decisions"], "content", (row) => String(row["content"]));
  const all = titles(report["action_items"], "task", (row) =>
    [row["task"], row["owner"], row["due"]].filter(Boolean).join(" · "),
  );
  // "What did Helen promise?" is about hers.
  const hers = all.filter((row) =>
    question.words.some((word) => hasWord((row.split(" · ")[1] ?? "").toLowerCase(), word)),
  );
  const tasks = wantsTasks && hers.length ? hers : all;
  return [
    ...(wantsTasks && !wantsDecisions ? [] : [part(say(question, "Decided", "决定"), decisions)]),
    ...(wantsDecisions && !wantsTasks ? [] : [part(say(question, "To do", "待办"), tasks)]),
  ].join("");
}

/** What somebody has said about it, word by word. */
function quoted({ asked }: Question, shown: Record<string, unknown>, title: string, words: readonly string[]): string {
  if (!SAID.test(asked)) return "";
  const names = readJson(text()(shown["speaker_names"]) || "{}", dictionary(text())) ?? {};
  const lines = readJson(text(16_000_000)(shown["segments_json"]) || "[]", segments) ?? [];
  const about = words.filter((word) => !OWN_WORDS.test(word));
  const speaker = Object.entries(names).find(([, name]) =>
    about.some((word) => hasWord(name.toLowerCase(), word)),
  )?.[0];
  const known = `${names[speaker ?? ""] ?? ""} ${title}`.toLowerCase();
  const topic = about.filter((word) => !hasWord(known, word));
  // "What did we talk about at the parents’ evening?" wants all of it.
  if (!speaker && !topic.length) return "";
  const fitting = lines.filter(
    (line) =>
      (!speaker || line.speaker === speaker) && (speaker && !topic.length ? true : shareOf(topic, line.text) > 0),
  );
  const unique = [...new Map(fitting.map((line) => [line.text, line])).values()].slice(0, 3);
  return unique.map((line) => `\n\n> ${line.text}\n> — ${names[line.speaker] ?? line.speaker}`).join("");
}

function describe(question: Question, { meeting }: Found): string {
  const { device, words } = question;
  const store = meetingsOf(device);
  const shown = store.shown(meeting);
  const title = store.titleOf(meeting) || say(question, "A meeting without a title", "未命名的会议");
  const head = `**${title}**, ${momentOf(question, meeting.created_at)}`;
  if (shown["status"] === "failed")
    return `${head}\n\n${say(question, "Its recording couldn’t be written down, so I don’t know what was said.", "这段录音没能转成文字，所以我不知道说了什么。")}`;
  const report = readJson(text(1_000_000)(shown["report_json"]) || "{}", plainRecord) ?? {};
  const summary = text()(report["summary"]) ?? text()(shown["summary_overall"]) ?? "";
  const headline = text()(report["headline"]);
  const names = Object.values(readJson(text()(shown["speaker_names"]) || "{}", dictionary(text())) ?? {});
  if (/^who (?:was|were|came|took part|spoke)\b|谁(?:参加|在场)|有谁/.test(question.asked)) {
    const count = Number(shown["speaker_count"]) || 0;
    const who = names.length
      ? say(question, `These people spoke: ${listed(question, names)}.`, `发言的有${listed(question, names)}。`)
      : say(question, `${count} people spoke. They haven’t been named yet.`, `有 ${count} 个人发言，还没有名字。`);
    return `${head}\n\n${who}`;
  }
  const quotes = quoted(question, shown, title, words);
  if (quotes) return head + quotes;
  if (/promis/.test(question.asked)) return head + told(question, report);
  if (!summary && !headline) return `${head}\n\n${say(question, "There is no summary of it yet.", "还没有摘要。")}`;
  return `${head}\n\n${headline ? `${headline.replace(/[.。]$/, "")}${say(question, ".", "。")}\n\n` : ""}${summary}${told(question, report)}`;
}

/** Looks through the recorded meetings. */
export const meetingSkill: Skill = (question): Step[] | undefined => {
  const { asked, words, device } = question;
  const isAsked = ABOUT.test(asked);
  const store = meetingsOf(device);
  // "What did Brandt say about the roof?" names no meeting.
  if (!isAsked && !(SAID.test(asked) && found(question, words).some(({ share }) => share >= 1))) return undefined;
  if (/\bnext (?:meeting|conference|evening class)\b|下(?:一?次|一场)会议/.test(asked)) {
    const told = say(
      question,
      "I only know meetings that were recorded, not when the next one is.",
      "我只知道已录制的会议，不知道下一次是什么时候。",
    );
    return [{ say: told }];
  }
  const all = found(question, words);
  const look = (result: string) => looked("search_meetings", { query: words.join(" ") }, result);
  if (!all.length) {
    const none = store.list().length
      ? say(
          question,
          "I found no meeting about that. I looked at the titles, the reports and what was written down.",
          "没有找到相关的会议。我查了标题、报告和文字记录。",
        )
      : say(
          question,
          "There are no meetings on this device yet. You can record one under “Meetings”.",
          "这台设备上还没有会议。可以在“会议”里录制。",
        );
    return [look(say(question, "none", "没有")), { say: none }];
  }
  const count = say(question, `${all.length} meeting${all.length === 1 ? "" : "s"}`, `${all.length} 场会议`);
  if (/\bhow many\b|多少|几场|几次/.test(asked))
    return [look(count), { say: say(question, `There are ${count}.`, `一共有${count}。`) }];
  const wantsList =
    /\b(?:meetings|recordings)\b|哪些会议|有哪些|有什么会/.test(asked) &&
    !/\b(?:decid|decision|agreed|to-?do)/.test(asked);
  const [first] = all;
  if (wantsList && all.length > 1 && first) {
    const rows = all
      .slice(0, MOST_SHOWN)
      .map(
        ({ meeting }) =>
          `- **${store.titleOf(meeting) || say(question, "Without a title", "未命名")}**, ${momentOf(question, meeting.created_at)}`,
      );
    const more =
      all.length > MOST_SHOWN
        ? say(question, `\n\nThese are the latest of ${all.length}.`, `\n\n共 ${all.length} 场，以上是最近的几场。`)
        : "";
    return [look(count), { say: rows.join("\n") + more }];
  }
  return first && [look(count), { say: describe(question, first) }];
};

/** Everything that a report or a transcript says, line by line. */
function linesOf(meeting: Record<string, unknown>): string[] {
  const report = readJson(text(1_000_000)(meeting["report_json"]) || "{}", plainRecord) ?? {};
  const rows = Object.values(report).flatMap((part: unknown) =>
    Array.isArray(part)
      ? part.filter(isRecord).map((row) =>
          Object.values(row)
            .filter((value) => typeof value === "string")
            .join(" · "),
        )
      : typeof part === "string"
        ? [part]
        : [],
  );
  const spoken = readJson(text(16_000_000)(meeting["segments_json"]) || "[]", segments) ?? [];
  return [...new Set([...rows, ...spoken.map((line) => line.text)])];
}

/** What no file tells may have been said in a meeting, or is one. */
export const saidSkill: Skill = (question: Question): Step[] | undefined => {
  const { device } = question;
  const words = question.words.filter((word) => !OWN_WORDS.test(word));
  const store = meetingsOf(device);
  const span = spanOf(question);
  const isMeant = (at: number) => !span || (at >= span.from && at < span.to);
  const all = store.list().filter(({ created_at }) => isMeant(Date.parse(created_at)));
  const look = looked("search_meetings", { query: words.join(" ") }, say(question, "1 meeting", "1 场会议"));
  const named = all.find((one) => words.length > 0 && shareOf(words, store.titleOf(one)) >= 0.8);
  if (named) return [look, { say: describe(question, { meeting: named, share: 1 }) }];
  const meeting =
    words.join("").length < (question.isChinese ? 4 : 8)
      ? undefined
      : all.find((one) => shareOf(words, storedText(device, one)) >= 0.75);
  const [best] = (meeting ? linesOf(store.shown(meeting)) : [])
    .map((line) => ({ line, share: shareOf(words, line) }))
    .toSorted((a, b) => b.share - a.share);
  if (!meeting || !best || best.share < 0.6) return undefined;
  return [look, { say: `**${store.titleOf(meeting)}**, ${momentOf(question, meeting.created_at)}:\n\n> ${best.line}` }];
};
