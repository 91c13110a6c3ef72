import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert, X } from "lucide-react";
import { type CSSProperties, type FocusEvent, useEffect } from "react";
import { toast, Toaster, useSonner } from "sonner";
import { useTranslation } from "#src/i18n/index.ts";
import { buttonVariants } from "./button.tsx";
import { cn } from "./class-names.ts";
import { followHands, freeTop, makeRoom, whenHandsRest } from "./free-place.ts";
import { TOAST_Z } from "./overlay/layers.ts";

export { toast };

/** The first notice finds a place for all that come while it is there. */
export const change = (change: (raise: typeof toast) => void): void =>
  whenHandsRest(() => {
    if (toast.getToasts().length === 0) moveTo(freeTop());
    change(toast);
  });
const moveTo = (top: number) => document.documentElement.style.setProperty("--notice-top", `${top}px`);

const icons = {
  success: <CircleCheck />,
  info: <Info />,
  warning: <TriangleAlert />,
  error: <CircleAlert />,
  loading: <LoaderCircle className="motion-turn" />,
  close: <X />,
};

/** Who leaves a notice for another place is taken back by the library, and would write into the wrong field. */
function goOn({ currentTarget, relatedTarget }: FocusEvent): void {
  if (relatedTarget instanceof HTMLElement && !currentTarget.contains(relatedTarget))
    relatedTarget.focus({ preventScroll: true });
}

/** How notices look. `AppToaster` loads it, since the first screen does without. */
export function NoticeList() {
  const { t } = useTranslation();
  const isShown = useSonner().toasts.length > 0;
  useEffect(followHands, []);
  useEffect(() => (isShown ? makeRoom(moveTo) : undefined), [isShown]);
  return (
    <div onBlur={goOn}>
      <Toaster
        position="top-center"
        // On a phone everything that is pressed to get on stands at the top, and the line to write in at the bottom. A low window has no room between them.
        className="transition-[top]! duration-200! motion-reduce:transition-none! [@media(width<=600px)_and_(height>480px)]:top-auto! [@media(width<=600px)_and_(height>480px)]:bottom-36!"
        visibleToasts={3}
        expand
        gap={12}
        offset={{ top: "var(--notice-top, 24px)" }}
        mobileOffset={{ top: "var(--notice-top, 24px)", left: 0, right: 0 }}
        icons={icons}
        containerAriaLabel={t("status.notices")}
        style={{ zIndex: TOAST_Z, fontFamily: "inherit", "--width": "22.5rem" } as CSSProperties}
        toastOptions={{
          unstyled: true,
          closeButtonAriaLabel: t("close"),
          classNames: {
            toast: cn(
              "group/notice pointer-events-auto flex w-full items-start gap-3 rounded-composer bg-surface px-4 py-3 text-footnote shadow-float dark:bg-elevated",
              // A button stands beside a short text, and below a longer one.
              "has-data-button:flex-wrap data-[x-position=center]:has-data-button:w-[min(25rem,100vw-2rem)]! data-[x-position=center]:has-data-button:max-w-[min(25rem,100vw-5rem)]",
              // What closes it has its corner, however the rest is broken.
              "has-data-close-button:pr-12",
              // In a narrow window the library stretches notices from side to side.
              "data-[x-position=center]:left-1/2! data-[x-position=center]:w-max! data-[x-position=center]:max-w-[min(22.5rem,100vw-2rem)] data-[x-position=center]:-translate-x-1/2",
              // Nor over the buttons of the sidebar.
              "max-md:[body:has([data-workspace-rail])_&]:left-[calc(50%+1.75rem)]! max-md:[body:has([data-workspace-rail])_&]:max-w-[min(22.5rem,100vw-5rem)]",
            ),
            icon: "relative mt-0.5 size-4 shrink-0 text-rest dark:text-secondary",
            content:
              "max-h-[30vh] min-w-0 flex-1 overflow-y-auto wrap-anywhere group-has-data-button/notice:basis-36 group-[.is-long]/notice:basis-[calc(100%-1.75rem)]!",
            title: "font-semibold text-primary",
            description: "text-secondary!",
            actionButton:
              "-my-1.5 -mr-1 ml-auto h-8 shrink-0 cursor-pointer self-center rounded-control bg-primary px-3 text-caption font-semibold text-elevated",
            cancelButton:
              "-my-1.5 h-8 shrink-0 cursor-pointer self-center rounded-control bg-fill-hover px-3 text-caption font-semibold",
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
