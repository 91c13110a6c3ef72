import { useEffect, useReducer } from "react";
import { waitAtMost } from "#shared/within-time.ts";

const HEAD_IMAGE_DECODE_GRACE_MS = 300;
const HEAD_IMAGE_PATIENCE_MS = 2500;
const HEAD_IMAGE_RETRY_DELAYS_MS = [2000, 8000, 30_000];

type Kind = "banner" | "cover";
type Candidate = { url: string; kind: Kind };
/** What a card knows of its pictures. The banner comes first; a cover serves where there is none. */
export type HeadImageState = {
  stateKey: string;
  candidates: readonly Candidate[];
  outcomes: Readonly<Record<string, "loaded" | "failed">>;
  attempts: Readonly<Record<string, number>>;
  /** It doesn't wait for anything better any more. */
  settled: boolean;
  waited: boolean;
  retryRound: number;
};

/** Pictures that some card has shown: no other one waits for them. */
const loadedUrls = new Set<string>();

const candidatesOf = (bannerUrl: string, coverUrl: string): Candidate[] => [
  ...(bannerUrl ? [{ url: bannerUrl, kind: "banner" as const }] : []),
  ...(coverUrl && coverUrl !== bannerUrl ? [{ url: coverUrl, kind: "cover" as const }] : []),
];
const isLoaded = ({ outcomes }: HeadImageState, { url }: Candidate) => outcomes[url] === "loaded";
export const shownOf = (state: HeadImageState): Candidate | undefined =>
  state.candidates.find((one) => isLoaded(state, one));
/** The best one that isn't known yet. Once something is shown only a better one is still fetched. */
export const loadingOf = (state: HeadImageState): Candidate | undefined => {
  const next = state.candidates.find(({ url }) => state.outcomes[url] === undefined);
  const shown = shownOf(state);
  return next && shown && state.candidates.indexOf(shown) < state.candidates.indexOf(next) ? undefined : next;
};
const settle = (state: HeadImageState): HeadImageState =>
  state.settled || loadingOf(state) ? state : { ...state, settled: true };

export function initialState(bannerUrl: string, coverUrl: string): HeadImageState {
  const candidates = candidatesOf(bannerUrl, coverUrl);
  const known = candidates.filter(({ url }) => loadedUrls.has(url)).map(({ url }) => [url, "loaded" as const]);
  const state = settle({
    stateKey: `${bannerUrl} ${coverUrl}`,
    candidates,
    outcomes: Object.fromEntries(known),
    attempts: {},
    settled: false,
    waited: false,
    retryRound: 0,
  });
  return { ...state, waited: !state.settled };
}

/** Tries all again that have failed; what is shown stays meanwhile. */
export function withRetry(state: HeadImageState, retryRound: number): HeadImageState {
  const failed = Object.keys(state.outcomes).filter((url) => state.outcomes[url] === "failed");
  return {
    ...state,
    retryRound,
    outcomes: Object.fromEntries(Object.entries(state.outcomes).filter(([, outcome]) => outcome !== "failed")),
    attempts: { ...state.attempts, ...Object.fromEntries(failed.map((url) => [url, (state.attempts[url] ?? 0) + 1])) },
  };
}

type Change =
  | { type: "start"; bannerUrl: string; coverUrl: string }
  | { type: "loaded" | "failed"; url: string }
  | { type: "patience" }
  | { type: "retry"; round: number };

function reduce(state: HeadImageState, change: Change): HeadImageState {
  if (change.type === "start") return initialState(change.bannerUrl, change.coverUrl);
  if (change.type === "patience") return { ...state, settled: true };
  if (change.type === "retry") return withRetry(state, change.round);
  if (!state.candidates.some(({ url }) => url === change.url)) return state;
  return settle({ ...state, outcomes: { ...state.outcomes, [change.url]: change.type } });
}

/** The picture at the head of a card: which one is there, which one comes, and another try for what has failed. */
export function useRecommendedAppHeadImage(bannerUrl: string, coverUrl: string) {
  const [state, change] = useReducer(reduce, undefined, () => initialState(bannerUrl, coverUrl));
  if (state.stateKey !== `${bannerUrl} ${coverUrl}`) change({ type: "start", bannerUrl, coverUrl });
  const { settled, retryRound, outcomes } = state;
  const shown = shownOf(state);
  const loading = loadingOf(state);
  const canRetry = settled && !loading && Object.values(outcomes).includes("failed");

  useEffect(() => {
    if (settled) return undefined;
    const timer = setTimeout(() => change({ type: "patience" }), HEAD_IMAGE_PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [settled]);
  useEffect(() => {
    if (!canRetry) return undefined;
    const delay = HEAD_IMAGE_RETRY_DELAYS_MS[retryRound];
    const timer =
      delay === undefined ? undefined : setTimeout(() => change({ type: "retry", round: retryRound + 1 }), delay);
    const onOnline = () => change({ type: "retry", round: 0 });
    window.addEventListener("online", onOnline);
    return () => {
      clearTimeout(timer);
      window.removeEventListener("online", onOnline);
    };
  }, [canRetry, retryRound]);

  const kind: Kind | "placeholder" = shown?.kind ?? (settled ? undefined : loading?.kind) ?? "placeholder";
  return {
    kind,
    shown,
    loading,
    waiting: !settled,
    waited: state.waited,
    attemptOf: (url: string): number => state.attempts[url] ?? 0,
    onLoad: (url: string, image: HTMLImageElement) => {
      const decoded = image.decode().catch(() => {});
      void waitAtMost(HEAD_IMAGE_DECODE_GRACE_MS, decoded).then(() => {
        loadedUrls.add(url);
        return change({ type: "loaded", url });
      });
    },
    onError: (url: string) => {
      loadedUrls.delete(url);
      change({ type: "failed", url });
    },
  };
}
