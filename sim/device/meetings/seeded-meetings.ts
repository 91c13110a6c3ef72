import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { text } from "#shared/readers.ts";
import { rename } from "../../rename.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import type { Device } from "../device.ts";
import { realPath } from "../files/folder.ts";
import type { StoredMeeting } from "./meeting-store.ts";
import { roofReport, roofTalk, yearlyReport } from "./said-in-meetings.ts";
import { talkOf } from "./usual-talks.ts";

/** When the meetings of a day begin, the last one first. */
const HOURS = [
  [19, 30],
  [16, 0],
  [11, 15],
  [8, 45],
];

const SOUNDS = "/data/Records";
const soundOf = (at: number) => `${SOUNDS}/seeded-${at}.wav`;
const SEEDED = /^\/data\/Records\/seeded-\d+\.wav$/;
const RATE = 4000;
/** Each speaker has a tone of their own, so that one hears who speaks. */
export const TONES = [220, 330, 440, 550];

const tone = (frequency: number): Buffer =>
  Buffer.from(Array.from({ length: RATE }, (_, at) => 128 + 60 * Math.sin((2 * Math.PI * frequency * at) / RATE)));

/** The sound of a meeting of the seed, made when somebody opens it. */
export async function laySound(device: Device, meeting: Record<string, unknown>): Promise<void> {
  const path = String(meeting["audio_path"]);
  const real = SEEDED.test(path) ? realPath(device.files, path) : undefined;
  if (real === undefined || existsSync(real)) return;
  const seconds = Number(meeting["duration_sec"]) || 60;
  const sound = Buffer.alloc(44 + seconds * RATE, 128);
  sound.write("RIFF");
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.write("WAVEfmt ", 8);
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(RATE, 24);
  sound.writeUInt32LE(RATE, 28);
  sound.writeUInt16LE(1, 32);
  sound.writeUInt16LE(8, 34);
  sound.write("data", 36);
  sound.writeUInt32LE(seconds * RATE, 40);
  const tones = TONES.map(tone);
  for (const { speaker, start, end } of JSON.parse(text()(meeting["segments_json"]) || "[]") as Segment[]) {
    const own = tones[Number(speaker.slice(1)) - 1];
    if (own) sound.fill(own, 44 + Math.round(start * RATE), 44 + Math.round(end * RATE));
  }
  await mkdir(dirname(real), { recursive: true });
  // Nobody hears half of it.
  await writeFile(`${real}.new`, sound);
  await rename(`${real}.new`, real);
}

/** In which language people speak here. */
type Spoken = Pick<Device, "language">;

const titles = [
  "Call with the heat pump installer",
  "Tax advisor",
  "Parents’ evening, class 1b",
  "School roof, three offers",
  "Kitchen, measuring with the carpenter",
  "Choir committee",
  "Grandma’s doctor",
  "Summer holidays, where to",
  "Allotment society, yearly meeting",
  "家庭周会",
  "Interview with the new neighbour for the street newspaper, second part with questions of the readers",
  "Réunion de copropriété",
  "Bike repair, what to order",
];

const said = [
  "Let’s begin with what is new since the last time.",
  "The second offer is cheaper, but the guarantee is shorter.",
  "I’ll ask them for a date in March.",
  "Can we decide that today?",
  "Then we all agree. I’ll write it down.",
];

type Segment = { speaker: string; start: number; end: number; text: string };

/** What the device has written down of a meeting: who said what, and when. `title` is that of one of the seed. */
export function transcriptOf(device: Spoken, seconds: number, seed: number, title = "") {
  const talk = talkOf(title);
  const count = Math.max(1, Math.min(400, Math.floor(seconds / 9)));
  const segments = Array.from({ length: count }, (_, at) => ({
    speaker: `S${((at + seed) % 3) + 1}`,
    start: Math.round((at * seconds) / count),
    end: Math.round(((at + 1) * seconds) / count),
    text: inLanguageOf(
      device,
      talk ? (talk.lines[at % talk.lines.length] ?? "") : (said[(at + seed) % said.length] ?? ""),
    ),
  }));
  if (talk) {
    const { summary, decided, task } = inLanguageOf(device, talk);
    const report = { summary, decisions: decided ? [{ content: decided }] : [], action_items: [task] };
    return { ...written(segments, summary), report_json: JSON.stringify(report) };
  }
  const summary = "The offers were compared. The cheaper one is taken if a date in March is free.";
  return written(segments, inLanguageOf(device, summary));
}

const written = (segments: readonly Segment[], summary_overall: string) => ({
  segments_json: JSON.stringify(segments),
  transcript_text: segments
    .slice(0, 1000)
    .map(({ text }) => text)
    .join(" "),
  speaker_count: new Set(segments.map(({ speaker }) => speaker)).size,
  has_transcript: true,
  summary_overall,
});

/** A household's meetings of two years, the newest first. Each is made when it is asked for. */
export function seededMeeting(device: Spoken, at: number, now: number): StoredMeeting {
  const usual = inLanguageOf(device, usualMeeting(at, now));
  const special = at === 0 ? schoolRoof(device) : at === 1 ? yearlyMeeting(device) : undefined;
  return special ? { ...usual, ...special, status: "done", processing_stage: "done" } : usual;
}

/** One with all that a report can have. */
function schoolRoof(device: Spoken) {
  const length = 14.5;
  const segments = Array.from({ length: 168 }, (_, at) => {
    const [speaker = 1, said = ""] = roofTalk[at % roofTalk.length] ?? [];
    const start = at * length;
    // Now and then somebody has to think.
    return {
      speaker: `S${speaker}`,
      start,
      end: start + (at % 5 === 4 ? length - 3 : length),
      text: inLanguageOf(device, said),
    };
  });
  const report = inLanguageOf(device, roofReport);
  const { headline, summary } = report;
  return {
    title: inLanguageOf(device, "School roof, three offers"),
    duration_sec: 168 * length,
    agent_id: "main",
    speaker_names: JSON.stringify(inLanguageOf(device, { S1: "Helen", S2: "Robin", S3: "Mr Brandt" })),
    report_json: JSON.stringify(report),
    ...written(segments, `${headline}. ${summary}`),
  };
}

/** One of four hours, in which everybody has something to say. */
function yearlyMeeting(device: Spoken) {
  const count = 12_000;
  const sentences = inLanguageOf(device, said);
  const report = inLanguageOf(device, yearlyReport);
  const seconds = 4 * 3600;
  const segments = Array.from({ length: count }, (_, at) => ({
    speaker: `S${(((Math.floor(at / 40) * 7) % 11) % 4) + 1}`,
    start: (at * seconds) / count,
    end: ((at + 1) * seconds) / count,
    text: `${at + 1}: ${sentences[(at * 3) % said.length]} ${sentences[at % said.length]}`,
  }));
  return {
    title: inLanguageOf(device, "Allotment society, yearly meeting"),
    duration_sec: seconds,
    agent_id: "main",
    report_json: JSON.stringify(report),
    ...written(segments, report.summary),
  };
}

/** The title with which a meeting of the seed has begun, in the language of the seed. */
export const seededTitle = (id: string): string => {
  const at = Number(/^seeded-(\d+)$/.exec(id)?.[1] ?? NaN);
  return titles[(at * 5) % titles.length] ?? "";
};

function usualMeeting(at: number, now: number): StoredMeeting {
  // Some on each day, from yesterday on.
  const day = new Date(now);
  day.setDate(day.getDate() - 1 - Math.floor(at / HOURS.length));
  const [hour = 9, minute = 0] = HOURS[at % HOURS.length] ?? [];
  const begun = day.setHours(hour, minute, 0, 0);
  const created_at = new Date(begun).toISOString();
  const duration_sec = 300 + ((at * 7919) % 80) * 60;
  const title = titles[(at * 5) % titles.length] ?? "";
  const failed = at % 97 === 5;
  const isSilent = at % 193 === 40;
  return {
    id: `seeded-${at}`,
    title: at % 29 === 11 ? "" : title,
    created_at,
    updated_at: created_at,
    started_at: begun / 1000,
    duration_sec,
    audio_path: soundOf(at),
    agent_id: "main",
    status: failed || isSilent ? "failed" : "done",
    processing_stage: failed || isSilent ? "" : "done",
    ...(failed && { error: "550 the service for speech was busy", error_code: "asr_failed" }),
    ...(isSilent && { error: "no valid speech", error_code: "no_speech" }),
  };
}
