import {
  type ComponentProps,
  type PointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { cn } from "#src/components/ui/class-names.ts";
import {
  clampOfficeWindowPosition,
  initialOfficeWindowPosition,
  type OfficeWindowMetrics,
  type OfficeWindowPlacement,
  type OfficeWindowPosition,
  officeWindowTopInset,
  snappedOfficeWindowPosition,
} from "./position.ts";

const SNAP_GROUP = "data-office-window-snap-group";
const DRAG_HANDLE = "[data-office-window-drag-handle]";
const NO_DRAG = "button,a,input,textarea,[contenteditable]";

interface OfficeDraggableWindowProps extends Omit<ComponentProps<"div">, "ref"> {
  placement: OfficeWindowPlacement;
  boundsInset?: number;
  snapGroup: string;
  snapDistance?: number;
  snapGap?: number;
  windowRef: RefObject<HTMLDivElement | null>;
}

/** Floats over the office. It is moved by its handle, stays inside, and finds its neighbours' edges. */
export function OfficeDraggableWindow({
  placement,
  boundsInset = 16,
  snapGroup,
  snapDistance = 12,
  snapGap = 16,
  windowRef: panel,
  className,
  ...props
}: OfficeDraggableWindowProps) {
  const [position, setPosition] = useState<OfficeWindowPosition>();
  const wasMoved = useRef(false);
  const drag = useRef<{ x: number; y: number; from: OfficeWindowPosition }>(undefined);
  const latest = useRef(placement);
  useLayoutEffect(() => {
    latest.current = placement;
  });

  const within = useCallback(
    (wished: (metrics: OfficeWindowMetrics) => OfficeWindowPosition) => {
      const element = panel.current;
      const container = element?.offsetParent;
      if (!element || !container) return;
      const metrics = {
        containerWidth: container.clientWidth,
        containerHeight: container.clientHeight,
        windowWidth: element.offsetWidth,
        windowHeight: element.offsetHeight,
      };
      const inside = clampOfficeWindowPosition(
        wished(metrics),
        metrics,
        boundsInset,
        officeWindowTopInset(container, boundsInset),
      );
      setPosition((last) => (last?.left === inside.left && last.top === inside.top ? last : inside));
    },
    [panel, boundsInset],
  );

  const wished = JSON.stringify(placement);
  // Before it is painted, and before anybody looks for a place for the focus in it. Whoever has moved it keeps it there.
  useLayoutEffect(() => {
    const place = JSON.parse(wished) as OfficeWindowPlacement;
    if (!wasMoved.current) within((metrics) => initialOfficeWindowPosition(place, metrics));
  }, [within, wished]);
  useEffect(() => {
    const element = panel.current;
    const container = element?.offsetParent;
    if (!element || !container) return;
    const stay = () =>
      within((metrics) =>
        element.style.left
          ? { left: Number.parseFloat(element.style.left), top: Number.parseFloat(element.style.top) }
          : initialOfficeWindowPosition(latest.current, metrics),
      );
    const observer = new ResizeObserver(() => {
      // Whoever hasn't moved it finds it at its edge again, however wide office and window are now.
      if (wasMoved.current) stay();
      else within((metrics) => initialOfficeWindowPosition(latest.current, metrics));
    });
    observer.observe(container);
    observer.observe(element);
    return () => observer.disconnect();
  }, [panel, within]);

  const peers = (): { left: number; top: number; right: number; bottom: number }[] => {
    const container = panel.current?.offsetParent;
    if (!container) return [];
    const { left: x, top: y } = container.getBoundingClientRect();
    return [...container.querySelectorAll(`[${SNAP_GROUP}]`)]
      .filter((peer) => peer !== panel.current && peer.getAttribute(SNAP_GROUP) === snapGroup)
      .map((peer) => {
        const { left, top, right, bottom } = peer.getBoundingClientRect();
        return { left: left - x, top: top - y, right: right - x, bottom: bottom - y };
      });
  };
  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    props.onPointerDown?.(event);
    const { target, button, clientX: x, clientY: y, currentTarget, pointerId } = event;
    if (button !== 0 || !position || !(target instanceof Element)) return;
    if (!target.closest(DRAG_HANDLE) || target.closest(NO_DRAG)) return;
    currentTarget.setPointerCapture(pointerId);
    drag.current = { x, y, from: position };
  };
  const onPointerMove = ({ clientX, clientY }: PointerEvent) => {
    const { current } = drag;
    if (!current) return;
    wasMoved.current = true;
    const wished = { left: current.from.left + clientX - current.x, top: current.from.top + clientY - current.y };
    within(({ windowWidth: width, windowHeight: height }) =>
      snappedOfficeWindowPosition(wished, { width, height }, peers(), snapDistance, snapGap),
    );
  };
  const end = () => {
    drag.current = undefined;
  };
  return (
    <div
      {...props}
      {...{ [SNAP_GROUP]: snapGroup }}
      ref={panel}
      className={cn("pointer-events-auto absolute", !position && "opacity-0", className)}
      style={{ ...props.style, ...position }}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={end}
      onPointerCancel={end}
    />
  );
}
