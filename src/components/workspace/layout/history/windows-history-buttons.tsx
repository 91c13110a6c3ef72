import { useRouter } from "@tanstack/react-router";
import { ArrowLeft, ArrowRight } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { useStore } from "zustand";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { createWindowsWorkspaceNavigation } from "./windows-navigation.ts";

type WindowsHistoryButtonsProps = {
  target: Element;
  /** Draws nothing for now, and goes on recording. */
  suspended: boolean;
  railToggle: ReactNode;
};

const look =
  "grid size-8 cursor-pointer place-items-center rounded-control text-rest transition-colors hover:bg-fill-hover hover:text-primary disabled:pointer-events-none disabled:opacity-40";

/** The rail's toggle with back and forward, in the title bar that Windows leaves to the page. */
export function WindowsHistoryButtons({ target, suspended, railToggle }: WindowsHistoryButtonsProps) {
  const { t } = useTranslation();
  const router = useRouter();
  const [navigation] = useState(() => createWindowsWorkspaceNavigation(router));
  useEffect(() => navigation.start(), [navigation]);
  const { canGoBack, canGoForward } = useStore(navigation.store);
  if (suspended) return null;
  return createPortal(
    <>
      {railToggle}
      <IconTooltipButton
        label={t("back")}
        data-workspace-history="back"
        className={look}
        disabled={!canGoBack}
        onClick={() => navigation.go(-1)}
      >
        <ArrowLeft aria-hidden />
      </IconTooltipButton>
      <IconTooltipButton
        label={t("browserHost.forward")}
        data-workspace-history="forward"
        className={look}
        disabled={!canGoForward}
        onClick={() => navigation.go(1)}
      >
        <ArrowRight aria-hidden />
      </IconTooltipButton>
    </>,
    target,
  );
}
