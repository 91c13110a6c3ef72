import { useNavigate } from "@tanstack/react-router";
import { useState } from "react";
import { REGIONS, type Region } from "#shared/regions.ts";
import { useTranslation } from "#src/i18n/auth.ts";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogBody,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogStatus,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { isRegionSelectionLocked, signInPageOf } from "#src/utils/session/index.ts";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";
import { regionWords } from "./region-words.ts";
import { changeRegion } from "./use-region.ts";

type RegionSwitchProps = { currentRegion: Region; redirectTo?: string | undefined };

const titles = { CN: "toCnTitle", Global: "toGlobalTitle" } as const satisfies Record<Region, string>;

/** Leads to the screens of other regions, after saying what that means. */
export function RegionSwitch({ currentRegion, redirectTo }: RegionSwitchProps) {
  if (isRegionSelectionLocked()) return null;
  return REGIONS.filter((region) => region !== currentRegion).map((region) => (
    <SwitchTo key={region} region={region} redirectTo={redirectTo} />
  ));
}

function SwitchTo({ region, redirectTo }: { region: Region; redirectTo: string | undefined }) {
  const { t } = useTranslation(["auth", "common"]);
  const [open, setOpen] = useState(false);
  const navigate = useNavigate();
  const confirm = () => {
    changeRegion(region);
    const target = safeWorkspaceRedirect(redirectTo);
    void navigate({ to: signInPageOf(region), search: target ? { redirectTo: target } : {} });
  };
  return (
    <>
      <Button variant="ghost" size="sm" className="text-secondary" onClick={() => setOpen(true)}>
        {t(regionWords[region])}
      </Button>
      <AlertDialog open={open} onOpenChange={setOpen}>
        <AlertDialogContent appearance="standard">
          <AlertDialogHeader>
            <AlertDialogStatus status="warning" />
            <AlertDialogTitle>{t(`regionSwitch.${titles[region]}`)}</AlertDialogTitle>
            <AlertDialogDescription>{t("regionSwitch.intro")}</AlertDialogDescription>
          </AlertDialogHeader>
          <AlertDialogBody>
            <ul className="grid list-[square] gap-1.5 pl-12">
              {([1, 2, 3, 4] as const).map((line) => (
                <li key={line}>{t(`regionSwitch.bullet${line}`)}</li>
              ))}
            </ul>
          </AlertDialogBody>
          <AlertDialogFooter>
            <AlertDialogCancel>{t("common:cancel")}</AlertDialogCancel>
            <AlertDialogAction onClick={confirm}>{t("regionSwitch.confirm")}</AlertDialogAction>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </>
  );
}
