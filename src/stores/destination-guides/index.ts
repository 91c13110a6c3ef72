import { create } from "zustand";
import { constant, flag, record } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { followStored } from "#src/utils/storage/stored-value.ts";

export type Guide = { destination: "schedules" } | { destination: "meetings"; deviceSn: string };
export type GuideDestination = Guide["destination"];

const SEEN = STORAGE_KEYS.workspaceShortcutGuideSeen;
const INTENT = STORAGE_KEYS.workspaceScheduledShortcutIntent;
const seenRecord = record({ version: constant(1), meetings: flag, schedules: flag });

/** The places that were pointed to on this computer; none is twice. */
export function readSeen(): Record<GuideDestination, boolean> {
  const read = seenRecord(storage.getObject(SEEN));
  if (!read) storage.delete(SEEN);
  return { meetings: read?.meetings ?? false, schedules: read?.schedules ?? false };
}

type DestinationGuideState = {
  /** On screen now. */
  activeGuide: Guide | null;
  /** Whose rail shows the guides. It stays while the device is away. */
  guideDeviceSn: string | null;
  guideDeviceConnected: boolean;
  guideHostAvailable: boolean;
  setGuideDeviceSn: (deviceSn: string | null) => void;
  setGuideHostAvailable: (available: boolean) => void;
  /** False for a guide that isn't shown. One to the schedules comes back by itself as soon as there is room for it. */
  requestGuide: (guide: Guide) => boolean;
  /** For good. */
  dismissGuide: (destination: GuideDestination) => void;
};

/** What is planned from the start page is known to a later module, which most starts never need. */
export const plannedTask = () => import("./planned-task.ts");
const planned = () => (storage.contains(INTENT) ? plannedTask() : undefined);
const raisePlanned = async () => (await planned())?.restoreConfirmedScheduledGuide();

/** The guides that lead to a page of the rail. */
export const useShortcutDestinationGuideStore = create<DestinationGuideState>((set, get) => ({
  activeGuide: null,
  guideDeviceSn: null,
  guideDeviceConnected: false,
  guideHostAvailable: false,
  setGuideDeviceSn(deviceSn) {
    if (deviceSn === null) return set({ guideDeviceConnected: false });
    if (deviceSn !== get().guideDeviceSn) set({ guideDeviceSn: deviceSn, activeGuide: null });
    set({ guideDeviceConnected: true });
    void raisePlanned();
  },
  setGuideHostAvailable(guideHostAvailable) {
    set({ guideHostAvailable });
    if (guideHostAvailable) void raisePlanned();
  },
  requestGuide(guide) {
    const { activeGuide, guideDeviceConnected, guideDeviceSn, guideHostAvailable } = get();
    const isElsewhere = guide.destination === "meetings" && guide.deviceSn !== guideDeviceSn;
    const isTaken = activeGuide !== null && activeGuide.destination !== guide.destination;
    if (!guideHostAvailable || !guideDeviceConnected || isElsewhere || isTaken) return false;
    if (readSeen()[guide.destination]) return false;
    set({ activeGuide: guide });
    return true;
  },
  dismissGuide(destination) {
    storage.keep(SEEN, { version: 1, ...readSeen(), [destination]: true });
    if (destination === "schedules") storage.delete(INTENT);
    if (get().activeGuide?.destination !== destination) return;
    set({ activeGuide: null });
    void raisePlanned();
  },
}));

// Another window has seen one, or planned something.
followStored(SEEN, () => {
  const { activeGuide } = useShortcutDestinationGuideStore.getState();
  if (activeGuide && readSeen()[activeGuide.destination])
    useShortcutDestinationGuideStore.setState({ activeGuide: null });
});
followStored(INTENT, () => void (useShortcutDestinationGuideStore.getState().guideHostAvailable && raisePlanned()));

/** Finds out whether the task that was to be planned in a chat exists by now. */
export const reconcileScheduledShortcutIntent = async (sessionId?: string): Promise<void> =>
  (await planned())?.reconcilePlannedTask(sessionId);
