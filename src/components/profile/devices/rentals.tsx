import { Plus } from "lucide-react";
import { RentDevice } from "#src/components/cloud-host/rent-device.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";

/** What is rented, with its end, and the way to another device. */
export function Rentals() {
  const { t } = useTranslation("profile");
  const { gotoSection } = useSettingsNav();
  return (
    <>
      <RentDevice isList onConnected={() => void useRelayStore.getState().refreshDevices({ force: true })} />
      <Button variant="outline" className="self-start" onClick={() => gotoSection("connect-device")}>
        <Plus />
        {t("connect.bindNew")}
      </Button>
    </>
  );
}
