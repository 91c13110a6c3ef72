import { createContext, type ReactNode, useContext, useEffect, useEffectEvent } from "react";
import { createPortal } from "react-dom";

/** What a settings page hands to the dialog around it. */
export type SettingsPageHeader = {
  title: string;
  onBack?: (() => void) | undefined;
};

/** Registers a header and returns the function that withdraws it; nothing outside the dialog. */
export const SettingsPageHeaderContext = createContext<((header: SettingsPageHeader) => () => void) | null>(null);

/** Where the dialog's header has room for the page's own controls. */
export const SettingsHeaderRoomContext = createContext<HTMLElement | null>(null);

/**
 * Controls of a page that stand in the dialog's header. The page draws them itself: a field whose value came there by an
 * effect would be one drawing late, which garbles what an input method writes.
 */
export function SettingsHeaderActions({ children }: { children: ReactNode }): ReactNode {
  const room = useContext(SettingsHeaderRoomContext);
  return room && createPortal(children, room);
}

/** Whether the dialog draws the page's header itself. */
export const ProfileShellHeaderContext = createContext(false);

export type ExitGuard = {
  /** Leaving would lose something. */
  dirty: boolean;
  /** Something is being submitted that must not be left. */
  locked: boolean;
  /** Asked before leaving, where it isn't about edits. */
  question?: { title: string; text: string; stay: string } | undefined;
};

/** Takes a page's report on whether it can be left. */
export const SettingsExitGuardContext = createContext<((state: ExitGuard) => void) | null>(null);

/** Registers the page's header with the dialog. When it returns true, the page draws none of its own. */
export function useSettingsPageHeader(title: string | null, onBack?: () => void): boolean {
  const register = useContext(SettingsPageHeaderContext);
  const goBack = useEffectEvent(() => onBack?.());
  const hasBack = onBack !== undefined;
  useEffect(() => {
    if (!register || title === null) return;
    return register({ title, onBack: hasBack ? () => goBack() : undefined });
  }, [register, title, hasBack]);
  return register !== null && title !== null;
}
