import { useEffect, useEffectEvent, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { DailyTraceSetupPanel } from "#src/components/profile/devices/memory/enable/daily-trace-setup-panel.tsx";
import { DeviceMemorySetupDialog } from "#src/components/profile/devices/memory/enable/device-memory-setup-dialog.tsx";
import { useDeviceMemoryEnable } from "#src/components/profile/devices/memory/enable/use-device-memory-enable.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";

/** A device that doesn't answer keeps nobody waiting. */
const PATIENCE_MS = 3000;

const clientOf = (deviceSn: string) => {
  const client = getCurrentLocalServerClient();
  return client && snMatches(client.deviceSn, deviceSn) ? client : undefined;
};

/** Whether the device's owner was never asked about the memory, on whichever computer. Undefined until one knows. */
async function wasNeverAsked(deviceSn: string): Promise<boolean> {
  const late = new Promise<false>((resolve) => void setTimeout(() => resolve(false), PATIENCE_MS));
  const asked = clientOf(deviceSn)
    ?.getOnboardingDailyTrace()
    .then(({ result }) => result === null)
    .catch(() => false);
  return Promise.race([asked ?? false, late]);
}

/** Offers the memory once, where this computer can have one; then the talk goes on to its end. */
export function DailyTraceStep({ deviceSn, onOver }: { deviceSn: string; onOver: () => void }) {
  const memory = useDeviceMemoryEnable();
  const [isOpen, setOpen] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const { available, enabled } = memory;
  const isToBeAsked = useEffectEvent(() => (available && !enabled ? wasNeverAsked(deviceSn) : Promise.resolve(false)));
  const goOn = useEffectEvent(onOver);
  useEffect(() => {
    let isHere = true;
    const look = async () => {
      const isNew = await isToBeAsked();
      if (!isHere) return;
      if (isNew) setOpen(true);
      else goOn();
    };
    void look();
    return () => {
      isHere = false;
    };
  }, []);

  const settle = (result: "enabled" | "skipped") => {
    // Who isn't heard now is asked once more, which hurts nobody.
    void clientOf(deviceSn)
      ?.putOnboardingDailyTrace(result)
      .catch(() => undefined);
    onOver();
  };
  const enable = async () => {
    setBusy(true);
    const isDone = await memory.onCheckedChange(true);
    setBusy(false);
    if (isDone) settle("enabled");
  };
  if (!isOpen) return null;
  return (
    <div className="mt-7">
      <DailyTraceSetupPanel
        memory={memory}
        busy={isBusy}
        onEnable={() => void enable()}
        onSkip={() => settle("skipped")}
      />
      <DeviceMemorySetupDialog
        memory={{
          ...memory,
          confirmEnable: async () => {
            const isDone = await memory.confirmEnable();
            if (isDone) settle("enabled");
            return isDone;
          },
        }}
      />
    </div>
  );
}
