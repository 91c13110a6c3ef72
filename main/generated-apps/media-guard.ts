/**
 * Follows all that a page of an app plays, without asking the app. It travels as text and runs before the page's own
 * code, so it uses only its argument and what a page's world has.
 */

type Guard = { suspend(): void; resume(): void };

type Media = {
  muted: boolean;
  paused: boolean;
  ended: boolean;
  play: (this: Media) => Promise<void>;
  pause: (this: Media) => void;
};
type Sound = { state: string; suspend(): Promise<void>; resume(): Promise<void> };
type Tone = { context: Sound; start: (this: Tone, ...given: unknown[]) => void };
type Page = {
  document: {
    querySelectorAll(of: string): Iterable<Media>;
    addEventListener(name: string, listener: (event: { target: Media }) => void, capture: boolean): void;
  };
  HTMLMediaElement: { prototype: Media };
  speechSynthesis?: { paused: boolean; speaking: boolean; pause(): void; resume(): void };
  navigator: { userActivation?: { hasBeenActive: boolean } };
  DOMException: new (message: string, name: string) => Error;
  Proxy: ProxyConstructor;
  Reflect: typeof Reflect;
  AudioContext?: new (...given: unknown[]) => Sound;
  webkitAudioContext?: new (...given: unknown[]) => Sound;
  AudioScheduledSourceNode: { prototype: Tone };
  AudioBufferSourceNode: { prototype: Tone };
};

function guardOf(page: Page): Guard {
  const name = Symbol.for("morvane.media");
  const known = (page as unknown as Record<symbol, Guard | undefined>)[name];
  if (known) return known;

  const { play, pause } = page.HTMLMediaElement.prototype;
  /** What has played here. Most of it stands in no document. */
  const media = new Set<WeakRef<Media>>();
  const refs = new WeakMap<Media, WeakRef<Media>>();
  const sounds = new Set<WeakRef<Sound>>();
  const stopped = new Set<Media>();
  const silenced = new Set<Sound>();
  /** Made before anybody has clicked. */
  const early = new WeakSet<Sound>();
  /** What wanted to play while nobody was there. */
  const waiting = new Map<Media, ((value: Promise<void>) => void)[]>();
  let suspended = false;
  let spoke = false;

  // The browser lets our own pages speak before anybody has clicked. That isn't for apps.
  const isUntouched = () => page.navigator.userActivation?.hasBeenActive === false;
  const isRefused = (one: Media) => !one.muted && isUntouched();

  const remember = (one: Media) => {
    if (refs.has(one)) return;
    const ref = new WeakRef(one);
    refs.set(one, ref);
    media.add(ref);
    for (const old of media) if (!old.deref()) media.delete(old);
  };
  const stop = (one: Media) => {
    if (one.paused) return;
    pause.call(one);
    stopped.add(one);
  };
  const hush = (one: Sound) => {
    if (one.state !== "running") return;
    silenced.add(one);
    void one.suspend();
  };

  page.HTMLMediaElement.prototype.play = function (this: Media) {
    remember(this);
    if (isRefused(this)) return Promise.reject(new page.DOMException("nobody has clicked here yet", "NotAllowedError"));
    if (!suspended) return play.call(this);
    return new Promise((resolve) => waiting.set(this, [...(waiting.get(this) ?? []), resolve]));
  };
  page.HTMLMediaElement.prototype.pause = function (this: Media) {
    // Whoever pauses now doesn't want it back.
    stopped.delete(this);
    waiting.delete(this);
    pause.call(this);
  };
  // Also what plays by itself.
  page.document.addEventListener(
    "play",
    ({ target }) => {
      remember(target);
      if (isRefused(target)) pause.call(target);
      else if (suspended) stop(target);
    },
    true,
  );
  for (const kind of ["AudioContext", "webkitAudioContext"] as const) {
    const Original = page[kind];
    if (!Original) continue;
    page[kind] = new page.Proxy(Original, {
      construct(of, given, target) {
        const sound = page.Reflect.construct(of, given, target) as Sound;
        sounds.add(new WeakRef(sound));
        if (suspended) {
          silenced.add(sound);
          void sound.suspend();
        } else if (isUntouched()) {
          early.add(sound);
          void sound.suspend();
        }
        return sound;
      },
    });
  }
  // A browser lets them sound with the first tone after the click, and many apps rely on it.
  for (const { prototype } of [page.AudioScheduledSourceNode, page.AudioBufferSourceNode]) {
    const { start } = prototype;
    prototype.start = function (this: Tone, ...given) {
      start.apply(this, given);
      if (isUntouched() || !early.delete(this.context)) return;
      if (suspended) silenced.add(this.context);
      else void this.context.resume();
    };
  }

  const guard: Guard = {
    suspend() {
      if (suspended) return;
      suspended = true;
      for (const one of page.document.querySelectorAll("audio, video")) stop(one);
      for (const ref of media) {
        const one = ref.deref();
        if (one) stop(one);
      }
      for (const ref of sounds) {
        const one = ref.deref();
        if (one) hush(one);
      }
      const voice = page.speechSynthesis;
      spoke = voice !== undefined && voice.speaking && !voice.paused;
      if (spoke) voice?.pause();
    },
    resume() {
      if (!suspended) return;
      suspended = false;
      for (const one of stopped) if (!one.ended) play.call(one).catch(() => {});
      for (const [one, resolves] of waiting) {
        const played = play.call(one);
        played.catch(() => {});
        for (const resolve of resolves) resolve(played);
      }
      for (const one of silenced) void one.resume();
      if (spoke) page.speechSynthesis?.resume();
      stopped.clear();
      waiting.clear();
      silenced.clear();
    },
  };
  Object.defineProperty(page, name, { value: guard });
  return guard;
}

const GENERATED_APP_MEDIA_GUARD_SCRIPT = `(${guardOf.toString()})(window)`;

/** Runs at the start of every page of an app. */
export const guardScript = (suspended: boolean): string =>
  GENERATED_APP_MEDIA_GUARD_SCRIPT + (suspended ? ".suspend()" : "");
/** Runs in all pages of an app that stand. Frames of the same origin share a process, so each looks into its own. */
export const mediaScript = (suspended: boolean): string =>
  `((all) => { for (const one of all(window)) try { (${guardOf.toString()})(one).${suspended ? "suspend" : "resume"}() } catch {} })(function all(one) {
  const within = [one];
  for (let at = 0; at < one.length; at++) try { if (one[at].document) within.push(...all(one[at])) } catch {}
  return within; })`;
