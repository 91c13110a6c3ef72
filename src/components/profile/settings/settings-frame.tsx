import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Modal } from "#src/components/ui/modal.tsx";
import { focusFirstInside, lastFocusOutsideTransientOverlays, takeFocus } from "#src/components/ui/overlay/focus.ts";
import { isOverlayOpen } from "#src/components/ui/overlay/overlay-stack.ts";
import { scheduleRouteFocusHandoff } from "#src/components/workspace/layout/route-focus.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { isComposing } from "#src/utils/composing.ts";

type FormProps = {
  open: boolean;
  /** Buying takes the whole window. */
  purchaseView?: boolean;
  /** Something runs that must not be left. */
  locked: boolean;
  title: string;
  onClose: () => void;
  /** Hears whether the workspace is out of sight. */
  onCover: (covered: boolean) => void;
  children: ReactNode;
};

/** As a page it takes the workspace's place, as the desktop application does it. Elsewhere it is a dialog above it. */
export const SettingsFrame = ({ page, ...props }: FormProps & { page: boolean }) =>
  page ? <SettingsPage {...props} /> : <SettingsDialog {...props} />;

function SettingsDialog({ open, purchaseView = false, locked, title, onClose, children }: FormProps) {
  // Escape means the shortcut that is being recorded, not the dialog around it.
  const isRecording = useShortcutStore((state) => state.recording);
  return (
    <Modal
      open={open}
      onClose={onClose}
      closable={false}
      maskClosable={!locked}
      keyboard={!locked && !isRecording}
      containDropdowns
      ariaLabel={title}
      appearance="legacy"
      width="max-w-none"
      overlayClassName="p-0"
      className={cn(
        "h-full max-h-none rounded-none bg-canvas",
        !purchaseView && "md:h-[min(842px,100vh-64px)] md:w-[min(1200px,100vw-96px)] md:rounded-settings",
      )}
      bodyClassName="overflow-hidden"
    >
      <div data-in-address="" data-settings-dialog="" className="contents">
        {children}
      </div>
    </Modal>
  );
}

function SettingsPage({ open, locked, onClose, onCover, children }: FormProps) {
  const { t } = useTranslation("profile");
  const region = useRef<HTMLElement>(null);
  const before = useRef<HTMLElement>(undefined);
  useLayoutEffect(() => {
    if (!open) return;
    before.current ??= lastFocusOutsideTransientOverlays() ?? document.body;
    onCover(true);
    return () => onCover(false);
  }, [open, onCover]);
  useEffect(() => {
    let giveUp = () => {};
    const frame = requestAnimationFrame(() => {
      if (open) {
        // The keyboard begins at the page on show, as it does after a press in the sidebar.
        const current = region.current?.querySelector("nav [aria-current]");
        // A dialog that opens with it has the keyboard already, as has a page that begins with a field.
        const isTaken = isOverlayOpen() || region.current?.contains(document.activeElement);
        if (region.current && !isTaken && !takeFocus(current)) focusFirstInside(region.current);
        // In a low window the sidebar scrolls.
        current?.scrollIntoView({ block: "nearest" });
      } else if (before.current) {
        takeFocus(before.current);
        before.current = undefined;
        giveUp = scheduleRouteFocusHandoff();
      }
    });
    return () => {
      cancelAnimationFrame(frame);
      giveUp();
    };
  }, [open]);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape" || locked || event.defaultPrevented || isComposing(event) || isOverlayOpen()) return;
    event.preventDefault();
    onClose();
  });
  useEffect(() => {
    if (!open) return;
    const hear = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener("keydown", hear);
    return () => document.removeEventListener("keydown", hear);
  }, [open]);

  if (!open) return null;
  return (
    <section
      ref={region}
      aria-label={t("quickMenu.settings")}
      tabIndex={-1}
      data-settings-page=""
      // Above the notice that the device is away: settings are where that can be mended.
      className="motion-fade absolute inset-0 z-210 bg-canvas outline-none"
    >
      {children}
    </section>
  );
}
