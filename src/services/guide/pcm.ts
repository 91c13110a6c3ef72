/**
 * Makes sound of any rate into frames of 16-bit samples at another one. What lies between two buffers is read across
 * them, so nothing is lost or doubled there.
 */
export function createPcmFrameResampler(
  sourceRate: number,
  targetRate: number,
  frameSamples: number,
  onFrame: (frame: Int16Array<ArrayBuffer>) => void,
): (buffer: Float32Array) => void {
  const step = sourceRate / targetRate;
  const frame = new Int16Array(frameSamples);
  let filled = 0;
  let position = 0;
  let last = 0;
  return (buffer) => {
    if (buffer.length === 0) return;
    for (; position < buffer.length - 1; position += step) {
      const at = Math.floor(position);
      const from = at < 0 ? last : buffer[at]!;
      const value = from + (buffer[at + 1]! - from) * (position - at);
      const clamped = Math.min(1, Math.max(-1, value));
      frame[filled++] = Math.trunc(clamped * (clamped < 0 ? 32_768 : 32_767));
      if (filled < frameSamples) continue;
      onFrame(frame.slice());
      filled = 0;
    }
    position -= buffer.length;
    last = buffer.at(-1)!;
  };
}

/** Sound comes in pieces of any length, and a sample has two bytes. */
export function createPcm16ChunkAligner() {
  let carried: number | undefined;
  return {
    push(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
      const whole = carried === undefined ? Uint8Array.from(bytes) : Uint8Array.from([carried, ...bytes]);
      const isOdd = whole.length % 2 === 1;
      carried = isOdd ? whole.at(-1) : undefined;
      return isOdd ? whole.slice(0, -1) : whole;
    },
    reset(): void {
      carried = undefined;
    },
  };
}

/** How loud a wave is, from 0 to 1. */
export function loudness(wave: Float32Array, gain = 4): number {
  let power = 0;
  for (const value of wave) power += value * value;
  return wave.length ? Math.min(1, gain * Math.sqrt(power / wave.length)) : 0;
}
