import { useRouter } from "@tanstack/react-router";
import { ChevronLeft, ChevronRight } from "lucide-react";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { trimEnd } from "#shared/trim-end.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import { stripRoot } from "#src/utils/device-files/paths.ts";
import { createWindowsWorkspaceNavigation } from "#src/components/workspace/layout/history/windows-navigation.ts";

/** The folders that lead to this one, in the user's words. */
export function partsOf(root: TreeRoot, folder: string) {
  const names = (stripRoot(folder, root.path) ?? "").split("/").filter(Boolean);
  const base = trimEnd(root.path, "/");
  return [
    { label: root.label, path: root.path },
    ...names.map((label, at) => ({ label, path: `${base}/${names.slice(0, at + 1).join("/")}` })),
  ];
}

type BreadcrumbProps = { parts: readonly { label: string; path: string }[]; onNavigate: (path: string) => void };

/** A phone has room for the folder itself, and for the way back. */
const ONLY_WIDE = "@max-[26rem]/module-header:hidden";
/** Beside a sidebar there is room for the one around it, too. */
const ONLY_WIDEST = "@max-[48rem]/module-header:hidden";

/** The way to the folder. A long one shows where it begins and where it ends. */
export function Breadcrumb({ parts, onNavigate }: BreadcrumbProps) {
  const { t } = useTranslation("content");
  const shown = parts.length > 4 ? [parts[0]!, undefined, ...parts.slice(-2)] : parts;
  return (
    <nav aria-label={t("files.path")} className="min-w-0">
      <ol className="flex min-w-0 items-center gap-1.5 text-small">
        {shown.map((part, at) => {
          const isLast = at === shown.length - 1;
          const isParent = at === shown.length - 2;
          return (
            <li
              key={part?.path ?? "more"}
              // The folder itself keeps its name longest.
              className={cn(
                "flex items-center gap-1.5",
                isLast ? "min-w-0" : ["min-w-12 shrink-99", ONLY_WIDE, !isParent && ONLY_WIDEST],
              )}
            >
              {at > 0 && (
                <ChevronRight
                  className={cn("size-3.5 shrink-0 text-rest", ONLY_WIDE, isParent && ONLY_WIDEST)}
                  aria-hidden
                />
              )}
              {!part ? (
                <span aria-hidden>…</span>
              ) : isLast ? (
                <h1 aria-current="page" className="truncate font-semibold">
                  {part.label}
                </h1>
              ) : (
                <button
                  type="button"
                  className="max-w-40 cursor-pointer truncate text-secondary hover:text-primary"
                  onClick={() => onNavigate(part.path)}
                >
                  {part.label}
                </button>
              )}
            </li>
          );
        })}
      </ol>
    </nav>
  );
}

/** Back and forward among what this page has shown. */
export function HistoryButtons() {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const router = useRouter();
  const [visits] = useState(() => createWindowsWorkspaceNavigation(router));
  useEffect(() => visits.start(), [visits]);
  const { canGoBack, canGoForward } = useStore(visits.store);
  const look =
    "grid size-7 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary disabled:cursor-default disabled:opacity-35";
  return (
    // The sign, not its button, stands on the left edge.
    <div className="-ml-3 flex shrink-0">
      <IconTooltipButton label={common("back")} disabled={!canGoBack} className={look} onClick={() => visits.go(-1)}>
        <ChevronLeft className="size-4" aria-hidden />
      </IconTooltipButton>
      <IconTooltipButton
        label={t("files.forward")}
        disabled={!canGoForward}
        className={cn(look, ONLY_WIDE)}
        onClick={() => visits.go(1)}
      >
        <ChevronRight className="size-4" aria-hidden />
      </IconTooltipButton>
    </div>
  );
}
