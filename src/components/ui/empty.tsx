import { CircleAlert, CloudOff, type LucideIcon } from "lucide-react";
import { type ComponentProps, type ReactNode, useContext, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { DeviceOnlineContext } from "./agent-avatar.tsx";
import { Button } from "./button.tsx";
import { cn } from "./class-names.ts";
import { useDeviceBack } from "./use-device-back.ts";

/** The frame of every "nothing here"; its parts follow in order: media, title, description, a next step. */
export const Empty = ({ className, ...props }: ComponentProps<"div">) => (
  <div
    className={cn("flex min-h-56 flex-col items-center justify-center px-6 py-6 text-center text-footnote", className)}
    {...props}
  />
);

export const EmptyMedia = ({ className, ...props }: ComponentProps<"div">) => (
  <div
    className={cn("mb-3 grid size-12 place-items-center rounded-[14px] bg-fill text-tertiary", className)}
    {...props}
  />
);

export const EmptyTitle = ({ className, ...props }: ComponentProps<"div">) => (
  <div className={cn("max-w-sm font-medium text-balance wrap-anywhere", className)} {...props} />
);

export const EmptyDescription = ({ className, ...props }: ComponentProps<"div">) => (
  <div className={cn("mt-1 max-w-sm text-balance text-secondary wrap-anywhere", className)} {...props} />
);

type EmptyStateProps = Omit<ComponentProps<"div">, "title"> & {
  icon: LucideIcon;
  title: ReactNode;
  description?: ReactNode;
  /** The one next step. */
  action?: ReactNode;
};

export const EmptyState = ({ icon: Icon, title, description, action, ...props }: EmptyStateProps) => (
  <Empty {...props}>
    <EmptyMedia>
      <Icon className="size-5" strokeWidth={1.75} aria-hidden />
    </EmptyMedia>
    <EmptyTitle>{title}</EmptyTitle>
    {description && <EmptyDescription>{description}</EmptyDescription>}
    {action && <div className="mt-4">{action}</div>}
  </Empty>
);

type DataUnavailableStateProps = {
  /**
   * "unavailable" means offline; everything else that loading failed. What has "failed" without a message of its own comes
   * from the device, and needs no other reason while that is away.
   */
  availability: string;
  message?: string | undefined;
  actionLabel?: string | undefined;
  /** What it answers is waited for, since nothing else may show that the press has counted. */
  onAction?: (() => unknown) | undefined;
  className?: string | undefined;
};

export function DataUnavailableState({
  availability,
  message,
  actionLabel,
  onAction,
  className,
}: DataUnavailableStateProps) {
  const { t } = useTranslation();
  const isDeviceAway = useContext(DeviceOnlineContext) === false;
  const [isTrying, setTrying] = useState(false);
  const act = async () => {
    const trying = onAction?.();
    if (!(trying instanceof Promise)) return;
    setTrying(true);
    try {
      await trying;
    } finally {
      setTrying(false);
    }
  };
  useDeviceBack(() => {
    if (!isTrying) void act();
  });
  const offline = availability === "unavailable" || (availability === "failed" && !message && isDeviceAway);
  const Icon = offline ? CloudOff : CircleAlert;
  return (
    <Empty className={className} role="status">
      <EmptyMedia>
        <Icon className="size-5" strokeWidth={1.75} aria-hidden />
      </EmptyMedia>
      <EmptyTitle>{t(offline ? "dataState.offlineTitle" : "loadFailed")}</EmptyTitle>
      <EmptyDescription>
        {offline ? t("dataState.offlineDescription") : message || t("dataState.failedDescription")}
      </EmptyDescription>
      {onAction && (
        <Button variant="outline" size="sm" className="mt-4" busy={isTrying} onClick={() => void act()}>
          {actionLabel ?? t("retry")}
        </Button>
      )}
    </Empty>
  );
}
