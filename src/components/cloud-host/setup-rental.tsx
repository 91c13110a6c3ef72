import { Cloud } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/rental.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { RentDevice, type RentProps } from "./rent-device.tsx";

type SetupProps = Pick<RentProps, "onConnected" | "onArrival" | "onEnded" | "isArrivalNamed"> & {
  /** Whether the user wants a new one. What is on its way, or has ended, shows anyway. */
  isOpen: boolean;
  onOpen: () => void;
};

/** Where a device is added: a new one in the cloud, and the way back to one whose rent has ended. */
export function SetupRental({ isOpen, onOpen, ...rental }: SetupProps) {
  const { t } = useTranslation("rental");
  return (
    <div className="mt-6 grid gap-4">
      <RentDevice key={String(isOpen)} isList={!isOpen} leadsOn {...rental} />
      {!isOpen && regionFacts().offersRent && (
        <Button variant="ghost" className="-ml-3 justify-self-start" onClick={onOpen}>
          <Cloud />
          {t("cloud")}
        </Button>
      )}
    </div>
  );
}
