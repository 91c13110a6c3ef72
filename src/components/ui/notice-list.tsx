import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert, X } from "lucide-react";
import {
  type CSSProperties,
  type FocusEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { type ExternalToast, toast, Toaster, useSonner } from "sonner";
import { useTranslation } from "#src/i18n/index.ts";
import { buttonVariants } from "./button.tsx";
import { cn } from "./class-names.ts";
import { TOAST_Z } from "./overlay/layers.ts";

export { toast };

export type Kind = "success" | "info" | "warning" | "error" | "loading" | "message";

const icons = {
  success: <CircleCheck />,
  info: <Info />,
  warning: <TriangleAlert />,
  error: <CircleAlert />,
  loading: <LoaderCircle className="motion-turn" />,
  close: <X />,
};

const smallButton = "-my-1.5 h-8 shrink-0 cursor-pointer self-center rounded-control px-3 text-caption font-semibold";

let raised = 0;

/** Shows a notice, or changes the one with its id. A text that two lines don't hold can be read whole, for as long as one likes. */
export function raise(kind: Kind, text: ReactNode | (() => string), options: ExternalToast): void {
  const readWhole = () =>
    toast[kind](text, { ...options, className: "is-whole", duration: Infinity, closeButton: true, cancel: undefined });
  // Each text of the same notice is looked at anew.
  toast[kind](text, { ...options, className: "", cancel: <More key={++raised} onRead={readWhole} /> });
}

/** There only while the text beside it is cut. */
function More({ onRead }: { onRead: () => void }) {
  const { t } = useTranslation();
  const place = useRef<HTMLSpanElement>(null);
  const [isCut, setCut] = useState(false);
  useLayoutEffect(() => {
    const text = place.current?.closest("li")?.querySelector("[data-content]");
    if (text && text.scrollHeight > text.clientHeight + 1) setCut(true);
  }, []);
  return (
    <span ref={place} className="contents">
      {isCut && (
        <button type="button" className={cn(smallButton, "bg-fill-hover")} onClick={onRead}>
          {t("more")}
        </button>
      )}
    </span>
  );
}

/** Who leaves a notice for another place is taken back by the library, and would write into the wrong field. */
function goOn({ currentTarget, relatedTarget }: FocusEvent): void {
  if (relatedTarget instanceof HTMLElement && !currentTarget.contains(relatedTarget))
    relatedTarget.focus({ preventScroll: true });
}

/** The library lets a notice's time rest under the pointer alone. */
function restWith(isFocused: boolean): (event: FocusEvent) => void {
  return ({ target, currentTarget, relatedTarget }) => {
    if (relatedTarget instanceof Node && currentTarget.contains(relatedTarget)) return;
    const pointer = isFocused ? "mousemove" : "mouseout";
    target.closest("ol")?.dispatchEvent(new MouseEvent(pointer, { bubbles: true, relatedTarget: document.body }));
  };
}
const [rest, goOnCounting] = [restWith(true), restWith(false)];

/** How notices look. `AppToaster` loads it, since the first screen does without. */
export function NoticeList() {
  const { t } = useTranslation();
  const isShown = useSonner().toasts.length > 0;
  // A long title ends before them.
  useEffect(() => {
    document.documentElement.toggleAttribute("data-notices", isShown);
    return () => document.documentElement.removeAttribute("data-notices");
  }, [isShown]);
  return (
    <div
      onFocus={rest}
      onBlur={(event) => {
        goOnCounting(event);
        goOn(event);
      }}
    >
      <Toaster
        position="top-center"
        visibleToasts={3}
        expand
        gap={12}
        icons={icons}
        containerAriaLabel={t("status.notices")}
        style={{ zIndex: TOAST_Z, fontFamily: "inherit", "--width": "22.5rem" } as CSSProperties}
        toastOptions={{
          unstyled: true,
          closeButtonAriaLabel: t("close"),
          classNames: {
            toast: cn(
              "group/notice flex w-full items-start gap-3 rounded-composer bg-surface px-4 py-3 text-footnote shadow-float dark:bg-elevated",
              // What closes it has its corner, however the rest is broken.
              "has-data-close-button:pr-12",
              "data-[x-position=center]:left-1/2! data-[x-position=center]:w-max! data-[x-position=center]:max-w-full data-[x-position=center]:-translate-x-1/2",
            ),
            icon: "relative mt-0.5 size-4 shrink-0 text-rest dark:text-secondary",
            content:
              "min-w-0 flex-1 wrap-anywhere not-group-[.is-whole]/notice:line-clamp-2 group-[.is-whole]/notice:max-h-[30vh] group-[.is-whole]/notice:overflow-y-auto",
            title: "font-semibold text-primary",
            description: "text-secondary!",
            actionButton: cn(smallButton, "-mr-1 ml-auto bg-primary text-elevated"),
            cancelButton: cn(smallButton, "bg-fill-hover"),
            closeButton: buttonVariants({
              variant: "ghost",
              size: "toolbar-icon",
              className: "absolute top-1.5 right-2",
            }),
          },
        }}
      />
    </div>
  );
}
