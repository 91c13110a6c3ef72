import { onTestFinished, vi } from "vitest";

/** Something that is heard. The number tells which sound it is: all of its samples are the same. */
export type Heard = { sound: number; from: number; to: number };

/**
 * A sound card for pages without a browser. It plays nothing, and knows what would have been heard; its microphone hears
 * what it is told.
 */
export function soundCardForTest() {
  const heard: Heard[] = [];
  const ports = new Set<EventTarget>();
  let open = 0;
  const now = () => performance.now() / 1000;
  const node = () => ({ connect: (next: unknown) => next, disconnect: () => {} });

  class Context {
    readonly sampleRate = 48_000;
    readonly state = "running";
    readonly destination = node();
    readonly audioWorklet = { addModule: () => Promise.resolve() };
    get currentTime() {
      return now();
    }
    createAnalyser = () => ({ ...node(), fftSize: 512, getFloatTimeDomainData: () => {} });
    createMediaStreamSource = node;
    createMediaElementSource = node;
    createBuffer = (_: number, length: number, rate: number) => {
      const wave = new Float32Array(length);
      return { duration: length / rate, getChannelData: () => wave };
    };
    createBufferSource = () => {
      let playing: Heard | undefined;
      const source = {
        ...node(),
        addEventListener: () => {},
        buffer: undefined as ReturnType<Context["createBuffer"]> | undefined,
        start: (from: number) => {
          const { duration = 0, getChannelData = () => [0] } = source.buffer ?? {};
          playing = { sound: Math.round(getChannelData()[0]! * 32_768), from, to: from + duration };
          heard.push(playing);
        },
        stop: () => {
          if (playing) playing.to = Math.max(playing.from, Math.min(playing.to, now()));
        },
      };
      return source;
    };
    resume = () => Promise.resolve();
    close = () => Promise.resolve();
  }
  class Worklet {
    readonly port = Object.assign(new EventTarget(), { start: () => {}, close: () => ports.delete(this.port) });
    connect = (next: unknown) => next;
    disconnect = () => {};
    constructor() {
      ports.add(this.port);
    }
  }
  /** Plays a file, whose sound isn't known. */
  class Player extends EventTarget {
    #playing: Heard | undefined;
    #end: ReturnType<typeof setTimeout> | undefined;
    play() {
      this.#playing = { sound: 0, from: now(), to: now() + 0.1 };
      heard.push(this.#playing);
      this.#end = setTimeout(() => this.dispatchEvent(new Event("ended")), 100);
      queueMicrotask(() => this.dispatchEvent(new Event("playing")));
      return Promise.resolve();
    }
    pause() {
      clearTimeout(this.#end);
      if (this.#playing) this.#playing.to = Math.min(this.#playing.to, now());
    }
    removeAttribute() {}
  }
  vi.stubGlobal("Audio", Player);
  vi.stubGlobal("AudioContext", Context);
  vi.stubGlobal("AudioWorkletNode", Worklet);
  const before = Object.getOwnPropertyDescriptor(navigator, "mediaDevices");
  let microphone = new EventTarget();
  const getUserMedia = () => {
    open++;
    let isOpen = true;
    const stop = () => {
      if (isOpen) open--;
      isOpen = false;
    };
    microphone = Object.assign(new EventTarget(), { stop });
    return Promise.resolve({ getTracks: () => [microphone] });
  };
  Object.defineProperty(navigator, "mediaDevices", { configurable: true, value: { getUserMedia } });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    if (before) Object.defineProperty(navigator, "mediaDevices", before);
    else delete (navigator as { mediaDevices?: unknown }).mediaDevices;
  });
  return {
    /** In the order in which it was given to the card. What was stopped before its time is shorter, down to nothing. */
    heard,
    /** How many microphones are open. */
    get open() {
      return open;
    },
    /** Somebody pulls the plug of the microphone. */
    unplug: () => microphone.dispatchEvent(new Event("ended")),
    /** So much sound reaches the microphone at once. */
    hear: (seconds: number, loud: boolean) => {
      const wave = new Float32Array(2048).map((_, at) => (loud ? Math.sin(at / 8) * 0.4 : 0));
      for (let left = seconds * 48_000; left > 0; left -= wave.length)
        for (const port of ports) port.dispatchEvent(new MessageEvent("message", { data: wave }));
    },
  };
}
