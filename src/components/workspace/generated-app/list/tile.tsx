import { Ellipsis, LoaderCircle, Pencil } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Tag } from "#src/components/ui/tag.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { AppIcon } from "../app-icon.tsx";

type GeneratedAppTileProps = Omit<ComponentProps<"span">, "children"> & {
  emoji: string;
  iconImage?: string;
  storePicture?: string;
  /** Stands where the app has neither a picture nor a sign. */
  fallbackIcon?: ReactNode;
  spinning?: boolean;
  draft?: boolean;
  appearance?: "default" | "recommended";
  children?: ReactNode;
};

/** The square that stands for an app in every list. It never shows what the app itself looks like. */
export const GeneratedAppTile = ({
  emoji,
  iconImage = "",
  storePicture,
  fallbackIcon,
  spinning = false,
  draft = false,
  appearance = "default",
  className,
  children,
  ...more
}: GeneratedAppTileProps) => (
  <span className={cn("relative block shrink-0", className)} {...more}>
    {spinning ? (
      <span aria-hidden className="grid size-16 place-items-center rounded-card bg-fill text-rest">
        <LoaderCircle className="size-5 motion-turn" strokeWidth={1.75} />
      </span>
    ) : (
      <AppIcon
        app={{ icon_emoji: emoji, icon_image: iconImage }}
        storePicture={storePicture}
        fallback={fallbackIcon}
        className={cn(
          appearance === "recommended" ? "size-[63px]" : "size-16",
          "text-[2.5rem]",
          draft && "text-primary/70 after:border after:border-dashed after:border-rest after:ring-0",
        )}
      />
    )}
    {children}
  </span>
);

export function GeneratedAppDraftBadge({ testId }: { testId?: string }) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <span data-testid={testId}>
      <Tag icon={<Pencil strokeWidth={1.75} />}>{t("apps:draft.badge")}</Tag>
    </span>
  );
}

/** The same on every row, so that they never differ. */
export const GeneratedAppMoreButton = ({ className, children, ...more }: ComponentProps<typeof Button>) => (
  <Button variant="ghost" size="icon-sm" className={cn("text-rest hover:bg-fill-active", className)} {...more}>
    {children ?? <Ellipsis aria-hidden className="size-4" strokeWidth={1.75} />}
  </Button>
);

/** The album's own sign. */
export const PhotosAppGlyph = () => (
  <svg viewBox="0 0 64 64" className="size-full">
    <rect width="64" height="64" fill="#dfe9ec" />
    <rect x="14" y="18" width="36" height="28" rx="5" fill="#fff" />
    <path d="M17 43l9-11 7 8 5-5 9 8a2 2 0 0 1-2 1H19a2 2 0 0 1-2-1z" fill="#2f7a8c" />
    <circle cx="41" cy="26" r="3.4" fill="#eeb24a" />
  </svg>
);
