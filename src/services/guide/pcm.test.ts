import { expect, test } from "vitest";
import { createPcm16ChunkAligner, createPcmFrameResampler } from "./pcm.ts";
import { projectOnboardingSpeechSegments } from "./speech-segments.ts";

test.each([1, 7, 128, 2048])("sound in buffers of %i keeps every third sample of 48,000", (size) => {
  const frames: number[] = [];
  const resample = createPcmFrameResampler(48_000, 16_000, 4, (frame) => frames.push(...frame));
  const wave = Float32Array.from({ length: 4096 }, (_, at) => (at % 200) / 200 - 0.5);
  for (let at = 0; at < wave.length; at += size) resample(wave.subarray(at, at + size));
  const expected = Array.from({ length: frames.length }, (_, at) => {
    const value = wave[at * 3]!;
    return Math.trunc(value * (value < 0 ? 32_768 : 32_767));
  });
  expect(frames.length).toBeGreaterThan(1360);
  expect(frames).toEqual(expected);
});

test("a rate that doesn't fit reads between two samples, also of two buffers", () => {
  const heard: number[] = [];
  const resample = createPcmFrameResampler(3, 2, 1, (frame) => heard.push(...frame));
  resample(Float32Array.of(-1, 0));
  resample(Float32Array.of(1, 1, 1));
  expect(heard).toEqual([-32_768, 16_383, 32_767]);
});

test("a sample that comes in two pieces is one", () => {
  const aligner = createPcm16ChunkAligner();
  expect([...aligner.push(Uint8Array.of(1, 2, 3))]).toEqual([1, 2]);
  expect([...aligner.push(Uint8Array.of(4))]).toEqual([3, 4]);
  aligner.push(Uint8Array.of(5));
  aligner.reset();
  expect([...aligner.push(Uint8Array.of(6, 7))]).toEqual([6, 7]);
});

test.each([
  ["你好！我是", false, ["你好！"], 3],
  ["Hello. I am Tolv.", false, [], 0],
  ["Hello. I am Tolv.", true, ["Hello. I am Tolv."], 17],
  ["One!\n\n👩‍🌾 Two", true, ["One!", "Two"], 15],
] as const)("of %s (final: %s) is said %j", (text, isFinal, segments, consumedChars) => {
  expect(projectOnboardingSpeechSegments(text, isFinal)).toEqual({ segments, consumedChars });
});
