import { LayoutGrid } from "lucide-react";
import { type ReactNode, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { canDrawSign } from "#src/utils/can-draw-sign.ts";

type AppIconProps = {
  app: Pick<DeviceApp, "icon_image" | "icon_emoji">;
  /** A picture of the store. Those of the device hold theirs themselves, so that opening a list tells nobody. */
  storePicture?: string | undefined;
  /** Stands where the app has neither a picture nor a sign. */
  fallback?: ReactNode;
  className?: string;
};

/** A picture that the user chose, or the sign that the agent gave it. */
export function AppIcon({
  app,
  storePicture = "",
  fallback = <LayoutGrid className="size-2/5 text-rest" strokeWidth={1.75} />,
  className,
}: AppIconProps) {
  const [broken, setBroken] = useState("");
  const picture = app.icon_image.startsWith("data:image/") ? app.icon_image : storePicture;
  return (
    <span
      aria-hidden
      className={cn(
        "relative grid shrink-0 place-items-center overflow-hidden rounded-card bg-fill leading-none after:absolute after:inset-0 after:rounded-[inherit] after:ring-1 after:ring-line after:ring-inset",
        className,
      )}
    >
      {picture && picture !== broken ? (
        <img src={picture} alt="" className="size-full object-cover" onError={() => setBroken(picture)} />
      ) : (
        (canDrawSign(app.icon_emoji) && app.icon_emoji) || fallback
      )}
    </span>
  );
}
