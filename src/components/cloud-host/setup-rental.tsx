import { Cloud } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/rental.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { RentDevice } from "./rent-device.tsx";

type SetupProps = {
  /** Whether the user wants a new one. What is on its way, or has ended, shows anyway. */
  isOpen: boolean;
  onOpen: () => void;
  onConnected: () => void;
};

/** Where a device is added: a new one in the cloud, and the way back to one whose rent has ended. */
export function SetupRental({ isOpen, onOpen, onConnected }: SetupProps) {
  const { t } = useTranslation("rental");
  return (
    <div className="mt-6 grid gap-4">
      <RentDevice key={String(isOpen)} isList={!isOpen} leadsOn onConnected={onConnected} />
      {!isOpen && regionFacts().offersRent && (
        <Button variant="ghost" className="-ml-3 justify-self-start" onClick={onOpen}>
          <Cloud />
          {t("cloud")}
        </Button>
      )}
    </div>
  );
}
