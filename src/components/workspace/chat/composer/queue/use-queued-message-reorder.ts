import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import { edgeScrollSpeed } from "./edge-scroll.ts";
import { placeAt, settleRows } from "./row-settling.ts";

type Preview = { id: string; order: readonly string[] };
type Drag = { from: readonly string[]; convId: string; end: () => void };

const moved = (order: readonly string[], id: string, to: number): readonly string[] =>
  order.filter((other) => other !== id).toSpliced(to, 0, id);

const isSame = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((id, at) => id === other[at]);

/** Lets the waiting messages change places, by their grips. `ids` are in the order in which they will leave. */
export function useQueuedMessageReorder(convId: string, ids: readonly string[], locked: boolean) {
  const listRef = useRef<HTMLUListElement>(null);
  const drag = useRef<Drag>(null);
  const settle = useRef<() => void>(null);
  const focusAfter = useRef<HTMLElement>(null);
  const [preview, setPreview] = useState<Preview>();
  const [announcedId, setAnnouncedId] = useState<string>();
  const order = preview?.order ?? ids;

  const show = (next: Preview | undefined) => {
    settle.current = settleRows(listRef.current);
    setPreview(next);
  };
  const move = (id: string, to: number) => {
    const target = ids[to];
    if (target === undefined || target === id) return;
    settle.current ??= settleRows(listRef.current);
    useChatStore.getState().moveQueuedMessage(convId, id, target);
  };

  const onGripPointerDown = (event: PointerEvent<HTMLElement>, id: string) => {
    const list = listRef.current;
    if (!list || locked || event.button !== 0 || drag.current) return;
    event.preventDefault();
    const grip = event.currentTarget;
    grip.dataset["pointerFocus"] = "";
    grip.focus({ preventScroll: true });
    // A row that changes its place leaves the page for a moment, and its grip would lose the pointer.
    list.setPointerCapture(event.pointerId);
    let [y, now, frame] = [event.clientY, ids, 0];
    let last = performance.now();
    const follow = (time: number) => {
      const speed = edgeScrollSpeed(y, list.getBoundingClientRect());
      if (speed) list.scrollTop += (speed * (time - last)) / 1000;
      last = time;
      const next = moved(now, id, placeAt(list, y));
      if (!isSame(next, now)) {
        now = next;
        show({ id, order: next });
      }
      frame = requestAnimationFrame(follow);
    };
    const listeners = new AbortController();
    const end = () => {
      cancelAnimationFrame(frame);
      listeners.abort();
      drag.current = null;
      setPreview(undefined);
    };
    const options = { signal: listeners.signal };
    const onMove = ({ clientY }: globalThis.PointerEvent) => {
      y = clientY;
    };
    list.addEventListener("pointermove", onMove, options);
    list.addEventListener("pointercancel", end, options);
    list.addEventListener(
      "pointerup",
      () => {
        end();
        move(id, now.indexOf(id));
      },
      options,
    );
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== "Escape") return;
      // It isn't the answer that is to be stopped.
      event.preventDefault();
      end();
    };
    window.addEventListener("keydown", onKey, { ...options, capture: true });
    drag.current = { from: ids, convId, end };
    setPreview({ id, order: ids });
    frame = requestAnimationFrame(follow);
  };

  const onGripKeyDown = (event: KeyboardEvent<HTMLElement>, index: number) => {
    const step = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
    const id = ids[index];
    if (locked || drag.current || !step || id === undefined) return;
    event.preventDefault();
    delete event.currentTarget.dataset["pointerFocus"];
    if (ids[index + step] === undefined) return;
    focusAfter.current = event.currentTarget;
    setAnnouncedId(id);
    move(id, index + step);
  };

  useLayoutEffect(() => {
    const running = drag.current;
    // Somebody else has changed the queue: what the hand holds means nothing any more.
    if (running && (locked || running.convId !== convId || !isSame(running.from, ids))) running.end();
    settle.current?.();
    settle.current = null;
    const grip = focusAfter.current;
    focusAfter.current = null;
    if (!grip?.isConnected) return;
    if (document.activeElement === document.body) grip.focus();
    if (document.activeElement === grip) grip.scrollIntoView({ block: "nearest" });
  });
  useEffect(() => () => drag.current?.end(), []);

  return { listRef, order, preview, announcedId, onGripPointerDown, onGripKeyDown };
}
