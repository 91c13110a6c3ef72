import { cn } from "#src/components/ui/class-names.ts";
import { getPlatformConfigOrUnknown } from "#src/utils/im-channel/platforms.ts";
import { publicAsset } from "#src/utils/public-asset.ts";

type PlatformIconProps = { kind: string; size?: number; className?: string | undefined };

/** The sign of a messenger, in the colour of the words beside it. */
export function PlatformIcon({ kind, size = 24, className }: PlatformIconProps) {
  const file = publicAsset(`im/${getPlatformConfigOrUnknown(kind).icon}.svg`);
  return (
    <span
      aria-hidden
      className={cn("block shrink-0 bg-current", className)}
      style={{ width: size, height: size, mask: `url("${file}") center / contain no-repeat` }}
    />
  );
}

/** The same on a tile, as it stands in lists. */
export const PlatformTile = ({ kind }: { kind: string }) => (
  <span className="grid size-10 shrink-0 place-items-center rounded-control bg-fill text-secondary">
    <PlatformIcon kind={kind} size={22} />
  </span>
);
