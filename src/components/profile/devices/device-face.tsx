import { Cloud } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { Mark } from "#src/components/ui/mark.tsx";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import type { DeviceStatus } from "./device-status.ts";

type FaceProps = { device: DeviceBinding | undefined; status: DeviceStatus; isLarge?: boolean };

/** What a device looks like: its case, whose light is out while it doesn't answer, or a cloud for a rented one. */
export const DeviceFace = ({ device, status, isLarge = false }: FaceProps) => (
  <span
    aria-hidden
    className={cn(
      "grid shrink-0 place-items-center border border-line-strong bg-elevated",
      isLarge ? "size-20 rounded-dialog" : "size-9 rounded-control",
    )}
  >
    {device && isCloudHostDeviceBinding(device) ? (
      <Cloud
        strokeWidth={1.75}
        className={cn(isLarge ? "size-9" : "size-4.5", status === "away" ? "text-rest" : "text-mark")}
      />
    ) : (
      // The mark's own place would grow with its size.
      <span className={cn("grid place-items-center", isLarge ? "size-7.5" : "size-3.75")}>
        <Mark state={status === "away" ? "away" : "rest"} size={isLarge ? 30 : 15} />
      </span>
    )}
  </span>
);
