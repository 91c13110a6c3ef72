import { fromBase64 } from "#shared/base64.ts";
import { CAPTURE_RATE } from "./pcm-capture.ts";

/** Frames of the microphone as a sound file, for services that want all of it at once. */
export function recordingOf(frames: readonly string[]): Blob {
  const sound = frames.map((frame) => fromBase64(frame) ?? new Uint8Array());
  const length = sound.reduce((sum, { byteLength }) => sum + byteLength, 0);
  const head = new DataView(new ArrayBuffer(44));
  const write = (at: number, text: string) => {
    for (let index = 0; index < text.length; index++) head.setUint8(at + index, text.charCodeAt(index));
  };
  write(0, "RIFF");
  head.setUint32(4, 36 + length, true);
  write(8, "WAVEfmt ");
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, CAPTURE_RATE, true);
  head.setUint32(28, CAPTURE_RATE * 2, true);
  head.setUint16(32, 2, true);
  head.setUint16(34, 16, true);
  write(36, "data");
  head.setUint32(40, length, true);
  return new Blob([head, ...sound], { type: "audio/wav" });
}
