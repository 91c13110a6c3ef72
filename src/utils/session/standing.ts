import { getSessionEpoch, SessionBoundaryError, subscribeSessionEpochBoundary } from "./epoch.ts";
import { getRegion, subscribeRegion } from "./region.ts";
import { tokenStorage } from "./token-storage.ts";

/** Names the session of now. What is kept under it is nothing to the next one, nor to another region's cloud. */
export const sessionKey = (): string => `${getRegion()}:${getSessionEpoch()}`;

/** The same for the host, which counts sessions. */
export const sessionNumber = (): number => Number(getSessionEpoch()) || 0;

/** What some slow work began under. */
export type Standing = {
  /** Whether any of it has changed since: an answer comes too late. */
  readonly isOver: () => boolean;
  /** Uses an answer that comes in time, and says whether it did. */
  readonly take: <Answer>(answer: Answer, show: (answer: Answer) => void) => boolean;
  /** Throws a SessionBoundaryError once it is over. */
  readonly check: () => void;
  /** Whoever asked goes, and wants no answer any more. */
  readonly end: () => void;
  /** Fires with the end, and with the account's session. Whoever takes it calls `end` when the work is done. */
  readonly signal: AbortSignal;
};

type Conditions = readonly (() => boolean)[];

/**
 * The life of whoever asks, for as long as the conditions hold. It is enough for what a part of a page shows: whom an
 * answer was meant for is known below, and somebody who signs in again in the middle still wants to see it.
 *
 *   useEffect(() => {
 *     const { take, end } = ownLife();
 *     void titleOf(path).then((title) => take(title, setTitle));
 *     return end;
 *   }, [path]);
 */
export function ownLife(...conditions: Conditions): Standing {
  const life = new AbortController();
  const { signal } = life;
  const isOver = () => signal.aborted || !conditions.every((holds) => holds());
  const look = () => isOver() && life.abort(new SessionBoundaryError());
  let isFollowed = false;
  return {
    isOver,
    take: (answer, show) => {
      if (isOver()) return false;
      show(answer);
      return true;
    },
    check: () => {
      if (isOver()) throw new SessionBoundaryError();
    },
    end: () => life.abort(),
    get signal() {
      if (!isFollowed) {
        isFollowed = true;
        const ends = [subscribeSessionEpochBoundary(look), subscribeRegion(look)];
        signal.addEventListener("abort", () => ends.forEach((end) => end()));
      }
      return signal;
    },
  };
}

/**
 * What stands now: the account's session in its region, and each of the conditions.
 *
 *   const { take } = standingNow(() => newest === own);
 *   const page = await listNotifications();
 *   take(page, show);
 */
export function standingNow(...conditions: Conditions): Standing {
  const key = sessionKey();
  return ownLife(() => sessionKey() === key, ...conditions);
}

/** Another session has taken the place of the one that stood; not true after a mere sign-out. */
export const crossedSessionBoundary = ({ isOver }: Standing): boolean =>
  isOver() && tokenStorage.getRefreshToken() !== undefined;

/** For work whose failure still has to be told after a mere sign-out. */
export function requireNoOtherSession(standing: Standing): void {
  if (crossedSessionBoundary(standing)) throw new SessionBoundaryError();
}
