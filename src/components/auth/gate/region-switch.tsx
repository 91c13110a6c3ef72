import { useNavigate } from "@tanstack/react-router";
import { useState } from "react";
import type { Region } from "#shared/cloud-protocol.ts";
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
import { isRegionSelectionLocked } from "#src/utils/session/index.ts";
import { safeWorkspaceRedirect } from "#src/utils/session/workspace-redirect.ts";
import { changeRegion } from "./use-region.ts";

type RegionSwitchProps = { currentRegion: Region; redirectTo?: string | undefined };

const others = {
  CN: { region: "Global", to: "/signin", name: "switchToGlobal", title: "toGlobalTitle" },
  Global: { region: "CN", to: "/signin-cn", name: "switchToCn", title: "toCnTitle" },
} as const;

/** Leads to the screen of the other region, after saying what that means. */
export function RegionSwitch({ currentRegion, redirectTo }: RegionSwitchProps) {
  const { t } = useTranslation(["auth", "common"]);
  const [open, setOpen] = useState(false);
  const navigate = useNavigate();
  if (isRegionSelectionLocked()) return null;
  const other = others[currentRegion];
  const confirm = () => {
    changeRegion(other.region);
    const target = safeWorkspaceRedirect(redirectTo);
    void navigate({ to: other.to, search: target ? { redirectTo: target } : {} });
  };
  return (
    <>
      <Button variant="ghost" size="sm" className="text-secondary" onClick={() => setOpen(true)}>
        {t(`regionSwitch.${other.name}`)}
      </Button>
      <AlertDialog open={open} onOpenChange={setOpen}>
        <AlertDialogContent appearance="standard">
          <AlertDialogHeader>
            <AlertDialogStatus status="warning" />
            <AlertDialogTitle>{t(`regionSwitch.${other.title}`)}</AlertDialogTitle>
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
