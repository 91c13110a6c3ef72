import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { DeviceMemoryIntro } from "./device-memory-intro.tsx";
import type { DeviceMemoryEnable } from "./use-device-memory-enable.ts";

type Props = {
  memory: Pick<DeviceMemoryEnable, "isCurrent">;
  busy: boolean;
  onEnable: () => void;
  onSkip: () => void;
};

/** Offers the memory among the first steps with a device. Whoever shows it switches it on. */
export function DailyTraceSetupPanel({ memory, busy, onEnable, onSkip }: Props) {
  const { t } = useTranslation("memory");
  return (
    <DeviceMemoryIntro
      disabled={!memory.isCurrent}
      busy={busy}
      onEnable={onEnable}
      otherWay={
        <Button variant="ghost" disabled={busy} onClick={onSkip}>
          {t("intro.notNow")}
        </Button>
      }
    />
  );
}
