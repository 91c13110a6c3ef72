import { ownLife } from "#src/utils/session/index.ts";

/** What to do next: so many milliseconds later another look, or none any more. */
type Next = number | undefined;

/**
 * Looks at something that goes on by itself, one look after the other, the first at once. While the page can't be seen nobody
 * looks, and whoever comes back finds out at once what has happened. Ask `isOver` after each answer. The result ends it.
 */
export function followWhileSeen(look: (isOver: () => boolean) => Promise<Next>): () => void {
  const { isOver, end } = ownLife();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isLooking = false;
  const act = async () => {
    clearTimeout(timer);
    if (document.hidden || isLooking) return;
    isLooking = true;
    const next = await look(isOver);
    isLooking = false;
    if (next === undefined) stop();
    else if (!isOver() && !document.hidden) timer = setTimeout(() => void act(), next);
  };
  const onVisible = () => void act();
  const stop = () => {
    end();
    clearTimeout(timer);
    document.removeEventListener("visibilitychange", onVisible);
  };
  document.addEventListener("visibilitychange", onVisible);
  void act();
  return stop;
}
