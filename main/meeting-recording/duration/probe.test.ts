import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { probeAudioDurationMs } from "./probe.ts";

const text = (value: string) => Buffer.from(value, "latin1");
const int = (bytes: 1 | 2 | 3 | 4 | 6, value: number, order: "BE" | "LE" = "BE") => {
  const buffer = Buffer.alloc(bytes);
  if (order === "BE") buffer.writeUIntBE(value, 0, bytes);
  else buffer.writeUIntLE(value, 0, bytes);
  return buffer;
};
const le = (bytes: 1 | 2 | 4 | 6, value: number) => int(bytes, value, "LE");
const long = (value: number, order: "BE" | "LE" = "BE") => {
  const buffer = Buffer.alloc(8);
  if (order === "BE") buffer.writeBigUInt64BE(BigInt(value));
  else buffer.writeBigUInt64LE(BigInt(value));
  return buffer;
};
const zeros = (count: number) => Buffer.alloc(count);

const chunk = (name: string, body: Buffer, size = body.length) => Buffer.concat([text(name), le(4, size), body]);
const format = (tag = 1, byteRate = 192_000) =>
  chunk("fmt ", Buffer.concat([le(2, tag), le(2, 2), le(4, 48_000), le(4, byteRate), le(2, 4), le(2, 16)]));
const wav = (form: string, ...chunks: Buffer[]) => Buffer.concat([text(form), zeros(4), text("WAVE"), ...chunks]);
const UNKNOWN = 0xffffffff;

const flac = (samples: number) => {
  const info = Buffer.concat([zeros(10), int(3, 44_100 << 4), int(1, 0), int(4, samples), zeros(16)]);
  return Buffer.concat([text("fLaC"), int(1, 0), int(3, 34), info, zeros(40)]);
};
const tag = Buffer.concat([text("ID3"), zeros(6), int(1, 100), zeros(100)]);

const box = (kind: string, ...inner: Buffer[]) => {
  const body = Buffer.concat(inner);
  return Buffer.concat([int(4, body.length + 8), text(kind), body]);
};
const mp4 = (...movie: Buffer[]) =>
  Buffer.concat([box("ftyp", text("M4A "), zeros(8)), box("free", zeros(90_000)), box("moov", ...movie)]);
const shortHeader = box("mvhd", zeros(12), int(4, 1000), int(4, 5250), zeros(80));
const longHeader = box("mvhd", int(1, 1), zeros(19), int(4, 600), long(1200), zeros(80));

const element = (id: string, body: Buffer, size = Buffer.from([0x10, 0, 0, body.length])) =>
  Buffer.concat([Buffer.from(id, "hex"), size, body]);
const duration = (ms: number) => {
  const value = Buffer.alloc(8);
  value.writeDoubleBE(ms);
  return element("4489", value);
};
const OPEN = Buffer.from("01ffffffffffffff", "hex");
const webm = (...inside: Buffer[]) =>
  Buffer.concat([element("1a45dfa3", zeros(4)), element("18538067", Buffer.concat(inside), OPEN)]);
const info = (...inside: Buffer[]) => element("1549a966", Buffer.concat(inside));
const cluster = element("1f43b675", zeros(4), OPEN);

const page = (serial: number, granule: number, packet: Buffer) =>
  Buffer.concat([
    text("OggS"),
    zeros(2),
    long(granule, "LE"),
    le(4, serial),
    zeros(8),
    int(1, 1),
    int(1, packet.length),
    packet,
  ]);
const opus = Buffer.concat([text("OpusHead"), int(1, 1), int(1, 2), le(2, 312), zeros(7)]);

/** MPEG-1 layer III, 128 kbit/s, 44,100 Hz, stereo: 417 bytes a frame. */
const frame = (behind: Buffer = zeros(0)) => {
  const bytes = zeros(417);
  Buffer.from("fffb9000", "hex").copy(bytes);
  behind.copy(bytes, 36);
  return bytes;
};
const xing = (flags: number, frames: number) => Buffer.concat([text("Xing"), int(4, flags), int(4, frames)]);

test.each<[what: string, file: Buffer, ms: number | undefined]>([
  ["plain samples", wav("RIFF", format(), chunk("data", zeros(192_000))), 1000],
  ["samples whose recorder never wrote their size", wav("RIFF", format(), chunk("data", zeros(96_000), 0)), 500],
  [
    "a long file",
    wav(
      "RF64",
      chunk("ds64", Buffer.concat([long(0), long(96_000, "LE")])),
      format(),
      chunk("data", zeros(192_000), UNKNOWN),
    ),
    500,
  ],
  ["packed samples", wav("RIFF", format(85), chunk("data", zeros(96_000))), undefined],
  ["rates that don't fit", wav("RIFF", format(1, 1), chunk("data", zeros(96_000))), undefined],
  ["flac behind a tag", Buffer.concat([tag, flac(88_200)]), 2000],
  ["flac of unknown length", flac(0), undefined],
  ["a film's sound", mp4(shortHeader), 5250],
  ["one with long numbers", mp4(longHeader), 2000],
  ["one in pieces", mp4(shortHeader, box("mvex")), undefined],
  [
    "a box that claims to be smaller than its header",
    Buffer.concat([box("ftyp", zeros(20)), int(4, 3), text("moov")]),
    undefined,
  ],
  ["webm", webm(info(duration(1234))), 1234],
  ["webm with another scale", webm(info(element("2ad7b1", int(4, 2_000_000)), duration(1000))), 2000],
  ["webm as it is recorded live", webm(info(), cluster), undefined],
  ["webm that tells it too late", webm(cluster, info(duration(1234))), undefined],
  ["ogg", Buffer.concat([page(7, 0, opus), page(7, 96_000, zeros(50)), page(8, 5, zeros(9))]), 1994],
  ["ogg whose end belongs to another stream", Buffer.concat([page(7, 0, opus), page(8, 96_000, zeros(50))]), undefined],
  ["mp3 with its number of frames", Buffer.concat([frame(xing(1, 1000)), frame()]), 26_122],
  ["mp3 that doesn't count them", Buffer.concat([frame(xing(0, 1000)), frame()]), undefined],
  ["mp3 of constant rate", Buffer.concat([zeros(3), frame(), frame()]), undefined],
  ["a few bytes", text("RIFF"), undefined],
  ["anything else", Buffer.alloc(70_000, 0xff), undefined],
])("%s", async (_, file, ms) => {
  const path = join(temporaryFolder(), "sound");
  writeFileSync(path, file);
  expect(await probeAudioDurationMs(path)).toBe(ms);
  // No cut makes it fail, or go on for long.
  for (let length = file.length - 1, step = 1; length > 0; length -= step, step *= 2) {
    writeFileSync(path, file.subarray(0, length));
    await probeAudioDurationMs(path);
  }
});
