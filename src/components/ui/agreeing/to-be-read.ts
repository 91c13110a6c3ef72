import { createContext, type RefObject, useCallback, useContext, useEffect, useState } from "react";

type Part = object;
/** Told of each part of a question whether it has been in view. Nobody agrees to what they haven't seen. */
export const ReadContext = createContext((_part: Part, _isRead: boolean): void => {});

/** Whether all parts of a question have been in view that tell `tellRead` of it, by way of the context. */
export function useReading() {
  const [unread, setUnread] = useState<readonly Part[]>([]);
  const tellRead = useCallback(
    (part: Part, isRead: boolean) =>
      setUnread((before) => {
        if (before.includes(part) !== isRead) return before;
        return isRead ? before.filter((other) => other !== part) : [...before, part];
      }),
    [],
  );
  return { isRead: unread.length === 0, tellRead };
}

/** The end of what scrolls in this box has to have been in view, and once more when it grows. */
export function useToBeRead(view: RefObject<HTMLElement | null>): void {
  const tellRead = useContext(ReadContext);
  useEffect(() => {
    const box = view.current;
    if (!box) return undefined;
    let seen = 0;
    const look = () => {
      seen = Math.max(seen, box.scrollTop + box.clientHeight);
      tellRead(box, seen >= box.scrollHeight - 4);
    };
    const sizes = typeof ResizeObserver === "undefined" ? undefined : new ResizeObserver(look);
    for (const one of [box, ...box.children]) sizes?.observe(one);
    box.addEventListener("scroll", look, { passive: true });
    look();
    return () => {
      sizes?.disconnect();
      box.removeEventListener("scroll", look);
      tellRead(box, true);
    };
  }, [view, tellRead]);
}

/** For a part of which something is left out as long as `isCut`. */
export function useCutPart(isCut: boolean): void {
  const tellRead = useContext(ReadContext);
  useEffect(() => {
    if (!isCut) return undefined;
    const part = {};
    tellRead(part, false);
    return () => tellRead(part, true);
  }, [tellRead, isCut]);
}
