import { LayoutGrid } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";

type AppIconProps = {
  app: Pick<DeviceApp, "icon_image" | "icon_emoji">;
  /** Stands where the app has neither a picture nor a sign. */
  fallback?: ReactNode;
  className?: string;
};

/** A picture that the user chose, or the sign that the agent gave it. */
export const AppIcon = ({
  app,
  fallback = <LayoutGrid className="size-2/5 text-rest" strokeWidth={1.75} />,
  className,
}: AppIconProps) => (
  <span
    aria-hidden
    className={cn(
      "relative grid shrink-0 place-items-center overflow-hidden rounded-card bg-fill leading-none after:absolute after:inset-0 after:rounded-[inherit] after:ring-1 after:ring-line after:ring-inset",
      className,
    )}
  >
    {app.icon_image.startsWith("data:image/") ? (
      <img src={app.icon_image} alt="" className="size-full object-cover" />
    ) : (
      app.icon_emoji || fallback
    )}
  </span>
);
