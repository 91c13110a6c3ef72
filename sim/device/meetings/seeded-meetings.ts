import type { StoredMeeting } from "./meeting-store.ts";

/** When the meetings of a day begin, the last one first. */
const HOURS = [
  [19, 30],
  [16, 0],
  [11, 15],
  [8, 45],
];

/** All of them sound alike: three voices, each with a tone of its own. */
export const SEEDED_SOUND = "/data/Records/Household.wav";
const [RATE, SECONDS_EACH] = [8000, 3];

export function seededSound(): Uint8Array {
  const tones = [220, 330, 440].flatMap((tone) =>
    Array.from({ length: SECONDS_EACH * RATE }, (_, at) => ({ tone, at })),
  );
  const head = Buffer.alloc(44);
  head.write("RIFF");
  head.writeUInt32LE(36 + tones.length * 2, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(RATE, 24);
  head.writeUInt32LE(RATE * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36);
  head.writeUInt32LE(tones.length * 2, 40);
  const samples = Int16Array.from(tones, ({ tone, at }) => 6000 * Math.sin((2 * Math.PI * tone * at) / RATE));
  return Buffer.concat([head, Buffer.from(samples.buffer)]);
}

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

/** What the device has written down of a meeting: who said what, and when. */
export function transcriptOf(seconds: number, seed: number) {
  const count = Math.max(1, Math.min(400, Math.floor(seconds / 9)));
  const segments = Array.from({ length: count }, (_, at) => ({
    speaker: `S${((at + seed) % 3) + 1}`,
    start: Math.round((at * seconds) / count),
    end: Math.round(((at + 1) * seconds) / count),
    text: said[(at + seed) % said.length],
  }));
  return {
    segments_json: JSON.stringify(segments),
    transcript_text: segments.map(({ text }) => text).join(" "),
    speaker_count: Math.min(3, count),
    has_transcript: true,
    summary_overall: "The offers were compared. The cheaper one is taken if a date in March is free.",
  };
}

/** A household's meetings of two years, the newest first. Each is made when it is asked for. */
export function seededMeeting(at: number, now: number): StoredMeeting {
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
    audio_path: SEEDED_SOUND,
    status: failed || isSilent ? "failed" : "done",
    processing_stage: failed || isSilent ? "" : "done",
    ...(failed && { error: "550 the service for speech was busy", error_code: "asr_failed" }),
    ...(isSilent && { error: "no valid speech", error_code: "no_speech" }),
  };
}
