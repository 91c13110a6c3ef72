import { useEffect, useEffectEvent, useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/deviceSettings.ts";
import { classifyDevicePackageMutationError, isOtaMissing } from "#src/services/device-ota/ota-request.ts";
import type { ReadMode } from "#src/services/device-ota/packages.ts";
import { PackageReads } from "#src/stores/device-ota/package-reads.ts";
import { pause } from "#src/utils/pause.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { newestQuestion } from "#src/utils/session/index.ts";

const BUSY_POLL_MS = 2000;
const READ_BACK = { attempts: 3, delayMs: 750 };

type Packages<Snapshot> = {
  look: (mode: ReadMode) => Promise<Snapshot>;
  /** Whether an answer may take the place of the one on show. */
  accepts: (shown: Snapshot, incoming: Snapshot) => boolean;
  isBusy: (snapshot: Snapshot) => boolean;
};

type Order<Snapshot> = {
  /** What it is about, for the button that was pressed. */
  id: string;
  run: () => Promise<Snapshot>;
  /** Whether the device has done it, as far as the two looks tell. */
  hasHappened: (before: Snapshot, now: Snapshot) => boolean;
};

/**
 * What can be installed on a device beside its firmware. The device owns each installation; the page orders once and then
 * only looks.
 */
export function usePackages<Snapshot>({ look, accepts, isBusy }: Packages<Snapshot>) {
  const [snapshot, setSnapshot] = useState<Snapshot>();
  const [failure, setFailure] = useState<"missing" | "failed">();
  const [ordered, setOrdered] = useState<string>();
  const [isUnclear, setUnclear] = useState(false);
  const [reads] = useState(() => new PackageReads<Snapshot>());
  /** What was looked at before an order says nothing of it. */
  const [orders] = useState(newestQuestion);
  const unclear = useRef<{ before: Snapshot; hasHappened: Order<Snapshot>["hasHappened"]; mayStandStill: boolean }>(
    undefined,
  );
  const held = useRef<Snapshot>(undefined);

  const show = (incoming: Snapshot) => {
    if (held.current !== undefined && !accepts(held.current, incoming)) return;
    held.current = incoming;
    setSnapshot(incoming);
  };
  const settle = () => {
    unclear.current = undefined;
    setUnclear(false);
    setOrdered(undefined);
  };
  const read = async (mode: ReadMode): Promise<void> => {
    const isNewest = orders.still();
    try {
      const found = await reads.read(mode, look);
      if (!isNewest()) return;
      show(found);
      setFailure(undefined);
      const open = unclear.current;
      // Standing still for long enough says that nothing came of it, too.
      if (open && (open.hasHappened(open.before, found) || (open.mayStandStill && !isBusy(found)))) settle();
    } catch (error) {
      if (!isNewest()) return;
      console.warn("[device-packages] they can't be read:", error);
      setFailure(isOtaMissing(error) ? "missing" : "failed");
    }
  };
  const onLook = useEffectEvent(read);
  const onLeave = useEffectEvent(() => {
    orders.drop();
    reads.reset();
  });
  useEffect(() => {
    const activate = () => document.hidden || void onLook("auto");
    activate();
    const unhear = onFocus(activate);
    return () => {
      unhear();
      onLeave();
    };
  }, []);
  const follows = isUnclear || (snapshot !== undefined && isBusy(snapshot));
  useLookAgain(follows && BUSY_POLL_MS, () => void read("cached"));

  const order = async ({ id, run, hasHappened }: Order<Snapshot>): Promise<void> => {
    const before = held.current;
    if (before === undefined || ordered !== undefined) return;
    await orders.ask(async (isNewest) => {
      reads.reset();
      setOrdered(id);
      try {
        const now = await run();
        if (!isNewest()) return;
        show(now);
        settle();
      } catch (error) {
        if (!isNewest()) return;
        const kind = classifyDevicePackageMutationError(error);
        notify.error(t(`deviceSettings:firmware.reason.${kind}`), { id: "device-package" });
        if (kind !== "uncertain") {
          settle();
          return;
        }
        const open = { before, hasHappened, mayStandStill: false };
        unclear.current = open;
        setUnclear(true);
        for (let attempt = 1; attempt <= READ_BACK.attempts && unclear.current === open && isNewest(); attempt++) {
          if (attempt > 1) await pause(READ_BACK.delayMs);
          await read("auto");
        }
        open.mayStandStill = true;
      }
    });
  };
  return { snapshot, failure, ordered, order, retry: () => void read("auto") };
}
