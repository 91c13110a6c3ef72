import { useEffect, useState } from "react";
import { create } from "zustand";
import { isRateLimitedError, retryAfterSeconds } from "#src/services/account/index.ts";
import type { SentCode } from "#src/services/account/security/index.ts";
import { leftOf, type Pause } from "#src/utils/code-pause.ts";
import { SessionBoundaryError, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { runClock } from "#src/utils/clock.ts";
import { mayHaveHappened } from "./refusals.ts";

/** Where the cloud refuses another code and doesn't say for how long. */
const USUAL_PAUSE_S = 60;

/** All pages know when an address may get its next code, whatever was closed since the last one. */
const usePauses = create<Record<string, Pause>>(() => ({}));
subscribeSessionEpochBoundary(() => usePauses.setState({}, true));

function beginPause(to: string, seconds: number): void {
  const from = Date.now();
  usePauses.setState({ [to]: { from, until: from + seconds * 1000 } });
}

const secondsLeft = (pause: Pause | undefined) => Math.ceil(leftOf(pause, Date.now()) / 1000);
export const cooldownOf = (to: string): number => secondsLeft(usePauses.getState()[to]);

/** Whole seconds until this address may get another code. */
export function useCooldown(to: string): number {
  const pause = usePauses((pauses) => pauses[to]);
  const [, tick] = useState(0);
  const left = secondsLeft(pause);
  const isRunning = left > 0;
  useEffect(() => (isRunning ? runClock(1000, () => tick((count) => count + 1)) : undefined), [isRunning]);
  return left;
}

/**
 * Has one code sent. When no answer comes, it asks again: a code that has gone already makes the cloud refuse the next
 * one for a while.
 */
export async function sendOneCode(to: string, send: () => Promise<SentCode>): Promise<SentCode> {
  const attempt = async () => {
    try {
      const sent = await send();
      beginPause(to, sent.cooldown);
      return sent;
    } catch (error) {
      const wait = isRateLimitedError(error) ? retryAfterSeconds(error) : 0;
      if (wait) beginPause(to, wait);
      throw error;
    }
  };
  try {
    return await attempt();
  } catch (error) {
    if (error instanceof SessionBoundaryError || !mayHaveHappened(error)) throw error;
    return attempt().catch((again: unknown) => {
      if (!isRateLimitedError(again)) throw again;
      if (!cooldownOf(to)) beginPause(to, USUAL_PAUSE_S);
      return { cooldown: cooldownOf(to), expiresIn: 0 };
    });
  }
}
