import { snMatches } from "#shared/device-serial.ts";
import { InfoRow } from "#src/components/ui/settings/rows.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/rental.ts";
import { managedInventory } from "#src/services/cloud-hosts/calls.ts";
import { useRentLife } from "./use-rent-life.ts";

/** What is rented with this device, and until when. */
export function RentRow({ deviceSn }: { deviceSn: string }) {
  const { t } = useTranslation("rental");
  const lifeOf = useRentLife();
  const host = useLoaded("rented-devices", () => managedInventory()).value?.find((one) =>
    snMatches(one.deviceSn, deviceSn),
  );
  if (!host) return null;
  return <InfoRow label={host.displayName || t("yours")} value={lifeOf(host)} />;
}
