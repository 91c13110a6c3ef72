import { useBlocker } from "@tanstack/react-router";
import { useState } from "react";
import { flushSync } from "react-dom";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { type ExitGuard, SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { useWordsAtStake } from "#src/hooks/use-words-at-stake.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import {
  DEFAULT_SETTINGS_SECTION,
  getSecondaryHeader,
  PARENT_SECTIONS,
  type ParentSection,
  type SettingsSection,
  shownSection,
} from "#src/utils/settings/sections.ts";
import { SettingsFrame } from "./settings-frame.tsx";
import { settingsPages } from "./settings-pages.ts";
import { SettingsSheet } from "./settings-sheet.tsx";
import { SettingsSidebar } from "./settings-sidebar.tsx";
import { useSettingsNav, useSettingsSearch } from "./use-settings-nav.ts";

const untouched: ExitGuard = { dirty: false, locked: false };

type SettingsModalProps = { open: boolean; page: boolean; onCover: (covered: boolean) => void };

/** All settings: the sidebar with the sections, and the sheet with the page that the address names. */
export function SettingsModal({ open, page, onCover }: SettingsModalProps) {
  const { t } = useTranslation("profile");
  const search = useSettingsSearch();
  const { closeSettings, gotoSection } = useSettingsNav();
  const [guard, setGuard] = useState(untouched);
  const leave = useExitGuard(open ? guard : untouched, () => setGuard(untouched));
  const expanded = useBreakpoint("md");
  const section = nearestPage(shownSection(search.settings));
  const purchaseView = section === "credits" && ["booster", "subscribe"].includes(search.creditsView ?? "");
  return (
    <SettingsFrame
      open={open}
      page={page}
      purchaseView={purchaseView}
      locked={guard.locked}
      title={t("quickMenu.settings")}
      onClose={closeSettings}
      onCover={onCover}
    >
      <div className={purchaseView ? "flex h-full pl-2" : "flex h-full"}>
        {!purchaseView && (
          <SettingsSidebar
            page={page}
            expanded={expanded}
            current={parentOf(section)}
            locked={guard.locked}
            onOpen={gotoSection}
          />
        )}
        <SettingsExitGuardContext value={setGuard}>
          <SettingsSheet
            search={search}
            section={section}
            locked={guard.locked}
            onLeave={(go) => void leave(go)}
            onClose={closeSettings}
          />
        </SettingsExitGuardContext>
      </div>
    </SettingsFrame>
  );
}

/** An address may name what this computer or this window doesn't have; then the page before it is shown. */
function nearestPage(section: SettingsSection): SettingsSection {
  let place = section;
  while (!settingsPages[place]) place = getSecondaryHeader(place, {}, false)?.fallback ?? DEFAULT_SETTINGS_SECTION;
  return place;
}

function parentOf(section: SettingsSection): ParentSection {
  let place = section;
  while (!(PARENT_SECTIONS as readonly string[]).includes(place)) {
    place = getSecondaryHeader(place, {}, false)?.fallback ?? DEFAULT_SETTINGS_SECTION;
  }
  return place as ParentSection;
}

/**
 * Asks before unsaved edits are left behind, on every way out. What is being submitted can't be left. The result is for
 * ways that may keep the address.
 */
function useExitGuard({ dirty, locked, question }: ExitGuard, forget: () => void): (go: () => void) => Promise<void> {
  const { t } = useTranslation("profile");
  const confirm = useConfirm();
  const isSure = () =>
    confirm({
      title: question?.title ?? t("leaveEdits.title"),
      description: question?.text ?? t("leaveEdits.text"),
      confirmLabel: t("leaveEdits.leave"),
      cancelLabel: question?.stay ?? t("leaveEdits.stay"),
      tone: "destructive",
    });
  // The router hears nothing of a reload.
  useWordsAtStake(() => dirty, true);
  useBlocker({
    disabled: !dirty && !locked,
    enableBeforeUnload: false,
    async shouldBlockFn({ next }) {
      // Whoever is signed out has nothing to save any more.
      if (!next.pathname.startsWith("/workspace")) return false;
      return locked || !(await isSure());
    },
  });
  return async (go) => {
    if (dirty && !(await isSure())) return;
    // If the address does change, nobody is asked again.
    flushSync(forget);
    go();
  };
}
