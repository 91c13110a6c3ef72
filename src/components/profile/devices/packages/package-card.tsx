import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import type { usePackages } from "./use-packages.ts";

type PackageCardProps = {
  name: string;
  text: string;
  /** Version and size, or what is going on. */
  detail: ReactNode;
  error?: string | undefined;
  /** From 0 to 1 while it is loaded. */
  progress?: number | undefined;
  action?: ReactNode;
  /** The address names it. */
  isWanted?: boolean;
};

const showInView = (row: HTMLElement | null) => row?.scrollIntoView({ block: "center" });

/** Something that can be installed on a device. */
export const PackageCard = ({ name, text, detail, error, progress, action, isWanted }: PackageCardProps) => (
  <li
    ref={isWanted ? showInView : undefined}
    aria-current={isWanted || undefined}
    className={cn(
      "flex flex-wrap items-center gap-x-6 gap-y-2 border-b border-line py-3.5 last:border-none",
      isWanted && "-mx-3 rounded-control px-3 outline-2 outline-accent",
    )}
  >
    <div className="min-w-48 flex-1">
      <p className="text-small">{name}</p>
      {text && <p className="text-footnote text-secondary">{text}</p>}
      <p className="text-footnote text-tertiary tabular-nums">{detail}</p>
      {error && (
        <p role="alert" className="text-footnote text-error">
          {error}
        </p>
      )}
      {progress !== undefined && <Progress value={progress} ariaLabel={name} className="mt-2 w-full max-w-60" />}
    </div>
    {action}
  </li>
);

type NoPackagesProps = { failure: ReturnType<typeof usePackages>["failure"]; onRetry: () => void };

/** What can be installed isn't known yet, or can't be. */
export function NoPackages({ failure, onRetry }: NoPackagesProps) {
  const { t } = useTranslation("deviceSettings");
  if (!failure) return <SkeletonText lines={5} />;
  return failure === "missing" ? (
    <DataUnavailableState availability="failed" message={t("packages.missing")} />
  ) : (
    <DataUnavailableState availability="failed" onAction={onRetry} />
  );
}
