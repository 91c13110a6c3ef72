import { useRef } from "react";
import { regionFacts } from "#src/utils/session/index.ts";

const CLICKS = 5;
const TOGETHER_MS = 1000;

/** Where renting isn't offered openly, five quick clicks on a title lead there, once. */
export function useCloudAcquisitionGesture(onOpen?: () => void): () => void {
  const state = useRef({ clicks: 0, at: -Infinity, isOpened: false });
  return () => {
    const { current } = state;
    if (!onOpen || regionFacts().offersRent || current.isOpened) return;
    const now = performance.now();
    current.clicks = now - current.at > TOGETHER_MS ? 1 : current.clicks + 1;
    current.at = now;
    if (current.clicks !== CLICKS) return;
    current.isOpened = true;
    onOpen();
  };
}
