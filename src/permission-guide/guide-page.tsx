import { ToggleRight } from "lucide-react";
import { useEffect, useState } from "react";
import type { MemoryRight } from "#shared/memory/snapshot.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { desktop } from "../utils/desktop.ts";

export function GuidePage() {
  const { t } = useTranslation("memory");
  const [right, setRight] = useState<MemoryRight | null>();
  const [program, setProgram] = useState("");
  useEffect(() => {
    const { right: ask, program: askName } = desktop()?.permissionGuide ?? {};
    void ask?.().then(setRight);
    void askName?.().then(setProgram);
  }, []);
  if (!right) return <div className="h-dvh bg-elevated" />;
  return (
    <div className="flex h-dvh items-center gap-3.5 bg-elevated px-4 text-primary">
      <ToggleRight aria-hidden className="size-7 shrink-0 text-accent" />
      <div className="grid gap-1">
        <h1 className="text-small font-semibold">{t(`permissions.${right}`)}</h1>
        <p className="text-footnote text-secondary">{t("permissions.guide", { app: program || "Morvane Tolv" })}</p>
      </div>
    </div>
  );
}
