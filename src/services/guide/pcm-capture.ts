import { toBase64 } from "#shared/base64.ts";
import { Scope } from "#shared/scope.ts";
import { createPcmFrameResampler, loudness } from "./pcm.ts";

export const CAPTURE_RATE = 16_000;
/** 50 ms. */
const FRAME_SAMPLES = 800;

/** Runs beside the page: whatever keeps that busy, no sound is lost. */
const COLLECTOR = `registerProcessor("microphone", class extends AudioWorkletProcessor {
  wave = new Float32Array(2048);
  filled = 0;
  process([[heard]]) {
    if (!heard) return true;
    this.wave.set(heard, this.filled);
    this.filled += heard.length;
    if (this.filled === this.wave.length) {
      this.port.postMessage(this.wave.slice());
      this.filled = 0;
    }
    return true;
  }
});`;

export type PcmCapture = { stop: () => void };

/** Hears the microphone until it is stopped. Fails as the browser does when there is none, or it may not be used. */
export async function startPcmCapture(
  onFrame: (pcmBase64: string) => void,
  onLevel: (level: number) => void,
  onUnplugged: () => void,
): Promise<PcmCapture> {
  const life = new Scope();
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  });
  life.add(() => stream.getTracks().forEach((track) => track.stop()));
  for (const track of stream.getTracks()) track.addEventListener("ended", () => !life.ended && onUnplugged());
  try {
    const audio = new AudioContext();
    life.add(() => void audio.close().catch(() => {}));
    const script = URL.createObjectURL(new Blob([COLLECTOR], { type: "text/javascript" }));
    await audio.audioWorklet.addModule(script).finally(() => URL.revokeObjectURL(script));
    const source = audio.createMediaStreamSource(stream);
    const collector = new AudioWorkletNode(audio, "microphone", { numberOfOutputs: 1, channelCount: 1 });
    const resample = createPcmFrameResampler(audio.sampleRate, CAPTURE_RATE, FRAME_SAMPLES, (frame) =>
      onFrame(toBase64(new Uint8Array(frame.buffer))),
    );
    collector.port.addEventListener("message", ({ data }: MessageEvent<Float32Array>) => {
      if (life.ended) return;
      onLevel(loudness(data));
      resample(data);
    });
    collector.port.start();
    source.connect(collector).connect(audio.destination);
    life.add(() => {
      collector.port.close();
      source.disconnect();
      collector.disconnect();
    });
  } catch (error) {
    life.end();
    throw error;
  }
  return {
    stop: () => {
      if (life.ended) return;
      life.end();
      onLevel(0);
    },
  };
}
