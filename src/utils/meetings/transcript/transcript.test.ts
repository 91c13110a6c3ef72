import { expect, test } from "vitest";
import { buildMeetingReportSections, parseMeetingSpeakerTrackSource } from "./read-report.ts";
import { hasMeetingTranscriptSource, parseMeetingTranscript } from "./read-transcript.ts";
import { mergeGloballyAdjacentSpeakerIntervals } from "./speaker-intervals.ts";
import {
  computeMeetingSpeakerAutoAdvance,
  meetingSpeakerDisplaySelections,
  meetingSpeakerSelections,
  nextMeetingSpeakerSelection,
} from "./speaker-tracks.ts";
import { meetingTranscriptWordIndex } from "./words.ts";

const said = (speaker: unknown, start: unknown, text: unknown, end?: unknown) => ({ speaker, start, end, text });
const meeting = (segments: unknown, names = {}) => ({
  segments_json: typeof segments === "string" ? segments : JSON.stringify(segments),
  speaker_names: JSON.stringify(names),
});

test("a transcript says who spoke when, whatever its rows look like", () => {
  const rows = [said("B", 9, " later "), said("A", 2, "first", 1), said("C", undefined, "when?"), said("D", -5, "x")];
  const read = parseMeetingTranscript(
    meeting([...rows, null, 3, said("E", 1, "  "), said("", 5, "who?")], { A: "Ada" }),
  );
  expect(read).toEqual({
    fallbackText: "",
    truncated: false,
    segments: [
      { speaker: "B", displayName: "Speaker 3", start: 9, end: 9, text: "later" },
      { speaker: "A", displayName: "Ada", start: 2, end: 2, text: "first" },
      { speaker: "C", displayName: "Speaker 4", start: 0, end: 0, text: "when?" },
      { speaker: "D", displayName: "Speaker 5", start: 0, end: 0, text: "x" },
      { speaker: "", displayName: "", start: 5, end: 5, text: "who?" },
    ],
  });
});

test("of a transcript that was cut off, all that is whole is read", () => {
  const whole = JSON.stringify([said("A", 1, 'a "}" and {b}'), said("A", 2, "c}"), said("A", 3, "d")]);
  const texts = (json: string) => {
    const { segments, truncated } = parseMeetingTranscript(meeting(json));
    return [segments.map(({ text }) => text).join("|"), truncated];
  };
  expect(
    [whole, whole.slice(0, -3), whole.slice(0, whole.indexOf("c}") + 2), "[", "{}", "nonsense"].map(texts),
  ).toEqual([
    ['a "}" and {b}|c}|d', false],
    ['a "}" and {b}|c}', true],
    ['a "}" and {b}', true],
    ["", false],
    ["", false],
    ["", false],
  ]);
  expect(hasMeetingTranscriptSource({ segments_json: whole.slice(0, -3) })).toBe(true);
  const long = parseMeetingTranscript(meeting([said("A", 0, "x".repeat(1_000_000))]));
  expect([long.segments[0]?.text.length, long.truncated]).toEqual([20_000, true]);
});

test("the report is read part by part, and speakers have their names", () => {
  const report = {
    headline: "Brandt gets the roof",
    decisions: [{ reason: "cheap" }, {}, { content: "Go", impact: "soon" }],
    speaker_summaries: [
      { speaker: "A", summary: "asks" },
      { speaker: "B", points: ["p"] },
    ],
    risks: "none",
  };
  const full = { ...meeting([said("B", 0, "x"), said("A", 1, "y")], { B: "Bo" }), report_json: JSON.stringify(report) };
  expect(buildMeetingReportSections(full)).toEqual([
    { id: "overview", title: "Brandt gets the roof", items: [{ title: "", detail: "" }] },
    {
      id: "decisions",
      title: "",
      items: [
        { title: "1", detail: "cheap" },
        { title: "Go", detail: "", meta: "soon" },
      ],
    },
    {
      id: "speaker_summaries",
      title: "",
      items: [
        { title: "Speaker 2", detail: "asks" },
        { title: "Bo", detail: "" },
      ],
    },
  ]);
  // One that was cut off says what it can.
  const cut = { report_json: JSON.stringify(report).slice(0, JSON.stringify(report).indexOf('"soon"')) };
  expect(buildMeetingReportSections(cut).map(({ id, items }) => [id, items.length])).toEqual([
    ["overview", 1],
    ["decisions", 1],
  ]);
  const { summaries } = parseMeetingSpeakerTrackSource({ ...full, summary_per_speaker_json: '{"A":"old","C":"only"}' });
  expect(Object.fromEntries(summaries)).toEqual({
    A: { overview: "asks" },
    B: { points: ["p"] },
    C: { overview: "only" },
  });
});

test("a speaker's stretches are joined unless somebody speaks in between", () => {
  const talk = (speaker: string, start: number, end: number) => ({ speaker, interval: { start, end, text: speaker } });
  const merged = mergeGloballyAdjacentSpeakerIntervals([
    talk("A", 0, 10),
    talk("A", 11.9, 20),
    talk("A", 22.1, 30),
    talk("B", 30.2, 30.6),
    talk("A", 31, 40),
    talk("A", 39, 41),
    talk("C", 0, 41.5),
    talk("A", 42, 43),
  ]);
  expect(merged.get("A")?.map(({ start, end }) => [start, end])).toEqual([
    // C speaks all the time.
    [0, 10],
    [11.9, 20],
    [22.1, 30],
    [31, 41],
    [42, 43],
  ]);
  const alone = mergeGloballyAdjacentSpeakerIntervals([talk("A", 0, 10), talk("A", 11.9, 20), talk("A", 22.1, 30)]);
  expect(alone.get("A")?.map(({ end }) => end)).toEqual([20, 30]);
});

test("keys and playback lead from stretch to stretch", () => {
  const track = (speaker: string, ...starts: number[]) => ({
    speaker,
    mergedIntervals: starts.map((start) => ({ start, end: start + 5, text: "" })),
  });
  const tracks = [track("A", 0, 20, 60), track("B"), track("C", 8, 30)];
  const [first, , last] = meetingSpeakerSelections(tracks);
  const from = (id: string | undefined, move: "left" | "right" | "end" | "down" | "up") => {
    const { speaker, interval } = nextMeetingSpeakerSelection(tracks, id, move)!;
    return speaker + interval.start;
  };
  expect([from(first?.id, "left"), from(first?.id, "right"), from(first?.id, "end"), from(last?.id, "down")]).toEqual([
    "A0",
    "A20",
    "A60",
    "C30",
  ]);
  const after = (index: number, position: number) =>
    computeMeetingSpeakerAutoAdvance(tracks, { speaker: "A", index }, position);
  expect([after(0, 4.9), after(0, 6.5), after(0, 6.6), after(2, 65), after(3, 65)]).toEqual([
    { kind: "none" },
    { kind: "advance", anchor: { speaker: "A", index: 1 }, seekTo: 20 },
    { kind: "none" },
    { kind: "stop" },
    { kind: "reset" },
  ]);
  // 15 s are less than 4 px, 35 s more.
  const drawn = meetingSpeakerDisplaySelections(tracks[0]!, 0, 1000, 200);
  expect(drawn.map(({ sourceStartIndex, sourceEndIndex }) => [sourceStartIndex, sourceEndIndex])).toEqual([
    [0, 1],
    [2, 2],
  ]);
});

test("the spoken word is found by its share of the time", () => {
  const at = (time: number) => meetingTranscriptWordIndex("one, three", 10, 18, time);
  expect([at(9.9), at(10), at(12.9), at(13.1), at(18)]).toEqual([-1, 0, 0, 3, -1]);
});
