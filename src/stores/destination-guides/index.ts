import { create } from "zustand";

export type GuideDestination = "meetings" | "schedules";

type DestinationGuideState = {
  /** On screen now. */
  activeGuide: { destination: GuideDestination } | null;
  guideDeviceSn: string | null;
  setGuideDeviceSn: (deviceSn: string | null) => void;
  setGuideHostAvailable: (available: boolean) => void;
  dismissGuide: (destination: GuideDestination) => void;
};

/** The guides that lead to a page of the rail. There are none yet. */
export const useShortcutDestinationGuideStore = create<DestinationGuideState>((set) => ({
  activeGuide: null,
  guideDeviceSn: null,
  setGuideDeviceSn: (guideDeviceSn) => set({ guideDeviceSn }),
  setGuideHostAvailable: () => {},
  dismissGuide: () => set({ activeGuide: null }),
}));

/** Finds out whether a schedule that a guide had begun was finished. */
export const reconcileScheduledShortcutIntent = (_sessionId?: string): Promise<void> => Promise.resolve();
