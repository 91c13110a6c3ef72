import { useNavigate, useSearch } from "@tanstack/react-router";
import { useEffect, useEffectEvent, useState } from "react";
import { waitAtMost } from "#shared/within-time.ts";
import { snMatches } from "#shared/device-serial.ts";
import { DailyTraceSetupPanel } from "#src/components/profile/devices/memory/enable/daily-trace-setup-panel.tsx";
import { DeviceMemorySetupDialog } from "#src/components/profile/devices/memory/enable/device-memory-setup-dialog.tsx";
import { useDeviceMemoryEnable } from "#src/components/profile/devices/memory/enable/use-device-memory-enable.ts";
import { usePageWishes } from "#src/components/workspace/layout/handoffs/use-page-wishes.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { type DailyTraceResult, isDailyTraceDue, useDailyTraceOnboardingStore } from "#src/stores/daily-trace/index.ts";
import { ownLife, tokenStorage } from "#src/utils/session/index.ts";
import { DesktopOnboardingFrame } from "../desktop-onboarding-frame.tsx";
import { useDeviceLeft } from "./use-device-left.ts";

/** A device that doesn't answer keeps nobody waiting. */
const PATIENCE_MS = 3000;

const accountId = () => tokenStorage.getUserSub() ?? "";

/** Offers the memory once for each account and device, where this computer can have one; then it goes on. */
export function DailyTraceStep({ deviceSn, onOver }: { deviceSn: string; onOver: () => void }) {
  const { t } = useTranslation();
  const memory = useDeviceMemoryEnable();
  const [isOpen, setOpen] = useState(false);
  const { available, enabled, isStarting, isImpossible } = memory;
  const standing = useStandingLocalServerClient();
  const client = snMatches(standing?.deviceSn, deviceSn) ? standing : undefined;

  const settle = (result: DailyTraceResult) => {
    const { record } = useDailyTraceOnboardingStore.getState();
    void record(client ?? null, accountId(), deviceSn, result);
    onOver();
  };
  const isDue = useEffectEvent(() => {
    const asked = available && client ? isDailyTraceDue(client, accountId()) : Promise.resolve(false);
    return waitAtMost(PATIENCE_MS, asked, false);
  });
  const goOn = useEffectEvent(onOver);
  useEffect(() => {
    const { isOver, end } = ownLife();
    const look = async () => {
      const isNew = await isDue();
      if (isOver()) return;
      if (isNew) setOpen(true);
      else goOn();
    };
    void look();
    return end;
  }, []);
  // Somebody who has it already, or can't have it here, doesn't need the question.
  const isAnswered = isOpen && (enabled || isImpossible);
  const answer = useEffectEvent(() => settle(enabled ? "enabled" : "skipped"));
  useEffect(() => {
    if (isAnswered) answer();
  }, [isAnswered]);

  if (isAnswered) return null;
  if (!isOpen) {
    return (
      <p role="status" className="motion-wait mt-7 text-small text-secondary">
        {t("loading")}
      </p>
    );
  }
  return (
    <div className="mt-7">
      <DailyTraceSetupPanel
        memory={memory}
        busy={isStarting}
        onEnable={() => void memory.onCheckedChange(true)}
        onSkip={() => settle("skipped")}
      />
      <DeviceMemorySetupDialog memory={memory} />
    </div>
  );
}

/** The same question by itself, for a device that knows its user and was never asked. */
export function DailyTraceRoute() {
  const { sn = "" } = useSearch({ from: "/onboarding/daily-trace" });
  const navigate = useNavigate();
  const leave = () => void navigate({ to: "/workspace/chat", replace: true });
  useDeviceLeft(sn, leave);
  usePageWishes();
  return (
    <DesktopOnboardingFrame preserveWorkspace compactWorkspace>
      <div className="m-auto w-full max-w-200 px-6 pb-14">
        <DailyTraceStep deviceSn={sn} onOver={leave} />
      </div>
    </DesktopOnboardingFrame>
  );
}
