import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { Drawer, DrawerContent, DrawerTitle } from "#src/components/ui/drawer.tsx";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { useElementWidth } from "#src/hooks/use-element-width.ts";
import { SHEET_MIN, SheetBeside, type SheetWidth } from "./sheet-beside.tsx";

type BesidePageProps = {
  open: boolean;
  onClose: () => void;
  /** What stands there, for who can't see it. */
  label: string;
  width: SheetWidth;
  /** What the page keeps in any case. */
  contentMinWidth?: number;
  /** For what stands beside no page of its own. */
  isDrawer?: boolean;
  children: ReactNode;
};

/** Between the page and the sheet. */
const GAP = 8;

/**
 * What the user opens beside a page: a sheet of its own or, where both don't fit, a drawer. It stands behind the page in a
 * box that is `flex`, and is made when it opens.
 */
export function BesidePage(props: BesidePageProps) {
  const { open, onClose, label, width: sheet, contentMinWidth = 560, isDrawer = false, children } = props;
  const { t } = useTranslation("chat");
  const [marker, setMarker] = useState<HTMLElement | null>(null);
  const width = useElementWidth(marker?.parentElement);
  const isWide = useBreakpoint("lg");
  const most = (width ?? 0) - contentMinWidth - GAP;
  const fits = !isDrawer && isWide && most >= SHEET_MIN;
  // A window that gets narrower, or a page that comes back in one, isn't covered unless the user asks for it.
  const lostItsPlace = useEffectEvent(() => open && !isDrawer && onClose());
  const isMeasured = width !== undefined;
  useEffect(() => {
    if (isMeasured && !fits) lostItsPlace();
  }, [isMeasured, fits]);
  return (
    <div ref={setMarker} className="contents">
      {isMeasured && fits && open && (
        <SheetBeside label={label} resizeLabel={t("beside.resize")} width={sheet} most={most}>
          {children}
        </SheetBeside>
      )}
      {isMeasured && !fits && (
        <Drawer direction="right" open={open} onOpenChange={(next) => !next && onClose()}>
          <DrawerContent className="w-[min(440px,92vw)] bg-surface sm:max-w-none">
            <DrawerTitle className="sr-only">{label}</DrawerTitle>
            {children}
          </DrawerContent>
        </Drawer>
      )}
    </div>
  );
}
