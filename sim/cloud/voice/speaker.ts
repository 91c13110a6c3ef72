import { spawn } from "node:child_process";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { randomUUID } from "node:crypto";
import type { Language } from "#shared/languages.ts";
import { spokenLanguage } from "./spoken-language.ts";

/** Samples a second of all that the cloud says. */
export const SPOKEN_RATE = 24_000;

/** What the voices are called, on Linux and on macOS, whose first voice speaks English. */
const VOICES: Record<Language, [linux: string, mac?: string]> = {
  en: ["en-us"],
  "zh-CN": ["cmn", "Tingting"],
  "zh-TW": ["cmn", "Tingting"],
  de: ["de", "Anna"],
  es: ["es", "Mónica"],
  fr: ["fr-fr", "Thomas"],
  it: ["it", "Alice"],
  ja: ["ja", "Kyoko"],
  ko: ["ko", "Yuna"],
};

/** The speech program of each system. It gets the words on its input, or in its environment, and writes a sound file. */
const programs: Partial<Record<NodeJS.Platform, (file: string, language: Language) => [string, ...string[]]>> = {
  linux: (file, language) => ["espeak-ng", "--stdin", "-v", VOICES[language][0], "-s", "165", "-w", file],
  darwin: (file, language) => [
    "say",
    ...(VOICES[language][1] ? ["-v", VOICES[language][1]] : []),
    "--file-format=WAVE",
    `--data-format=LEI16@${SPOKEN_RATE}`,
    "-o",
    file,
    "-f",
    "-",
  ],
  win32: () => [
    join(process.env["SystemRoot"] ?? "", "System32/WindowsPowerShell/v1.0/powershell.exe"),
    "-NoProfile",
    "-Command",
    "Add-Type -AssemblyName System.Speech; $voice = New-Object System.Speech.Synthesis.SpeechSynthesizer; $voice.SetOutputToWaveFile($env:SPOKEN_FILE); $voice.Speak($env:SPOKEN_WORDS); $voice.Dispose()",
  ],
};

/** The words as sound, from whatever this computer can speak with. Where it can't, each syllable is a tone. */
export async function speak(words: string, language = spokenLanguage(words)): Promise<Int16Array> {
  const file = join(tmpdir(), `simulated-voice-${randomUUID()}.wav`);
  const command = programs[process.platform]?.(file, language);
  try {
    if (command && (await say(command, words, file))) return readWave(await readFile(file)) ?? tones(words);
  } catch {
    // A program that writes nothing is as good as none.
  } finally {
    await rm(file, { force: true });
  }
  return tones(words);
}

const say = ([program, ...options]: [string, ...string[]], words: string, file: string): Promise<boolean> =>
  new Promise((resolve) => {
    const child = spawn(program, options, {
      stdio: ["pipe", "ignore", "ignore"],
      // The modules of a newer PowerShell, from which this was started, are none for the system's own.
      env: { ...process.env, PSModulePath: undefined, SPOKEN_WORDS: words, SPOKEN_FILE: file },
      windowsHide: true,
    });
    child.on("error", () => resolve(false));
    child.on("close", (code) => resolve(code === 0));
    child.stdin.on("error", () => {});
    child.stdin.end(words);
  });

/** One channel of 16 bits, at our own rate. */
function readWave(file: Buffer): Int16Array | undefined {
  const found = { rate: 0, channels: 1 };
  for (let at = 12; at + 8 <= file.length;) {
    const name = file.toString("latin1", at, at + 4);
    const length = file.readUInt32LE(at + 4);
    if (name === "fmt ")
      Object.assign(found, { channels: file.readUInt16LE(at + 10), rate: file.readUInt32LE(at + 12) });
    if (name === "data") {
      const end = Math.min(at + 8 + length, file.length);
      const bytes = Uint8Array.from(file.subarray(at + 8, end - ((end - at) % 2)));
      return atOurRate(new Int16Array(bytes.buffer), found);
    }
    at += 8 + length + (length % 2);
  }
  return undefined;
}

function atOurRate(
  samples: Int16Array,
  { rate, channels }: { rate: number; channels: number },
): Int16Array | undefined {
  if (!rate || !samples.length) return undefined;
  const step = rate / SPOKEN_RATE;
  const read = (at: number) => samples[at * channels] ?? 0;
  return Int16Array.from({ length: Math.floor(samples.length / channels / step) }, (_, at) => {
    const place = Math.floor(at * step);
    const part = at * step - place;
    return read(place) * (1 - part) + read(place + 1) * part;
  });
}

const SYLLABLE = 0.16 * SPOKEN_RATE;

function tones(words: string): Int16Array {
  const syllables = words.match(/\p{Script=Han}|[aeiouy]+/giu) ?? [];
  const sound = new Int16Array(syllables.length * SYLLABLE);
  for (const at of sound.keys()) {
    const pitch = 160 + ((syllables[Math.floor(at / SYLLABLE)]?.codePointAt(0) ?? 0) % 12) * 12;
    const swell = Math.sin((Math.PI * (at % SYLLABLE)) / SYLLABLE);
    sound[at] = 9000 * swell * Math.sin((2 * Math.PI * pitch * at) / SPOKEN_RATE);
  }
  return sound;
}

export function waveFile(sound: Int16Array): Buffer {
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  head.writeUInt32LE(36 + sound.byteLength, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(SPOKEN_RATE, 24);
  head.writeUInt32LE(SPOKEN_RATE * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36);
  head.writeUInt32LE(sound.byteLength, 40);
  return Buffer.concat([head, Buffer.from(sound.buffer, sound.byteOffset, sound.byteLength)]);
}
