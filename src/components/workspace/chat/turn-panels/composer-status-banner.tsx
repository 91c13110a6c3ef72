import type { ComponentProps } from "react";
import { cn } from "#src/components/ui/class-names.ts";

type ComposerStatusBannerProps = ComponentProps<"div"> & { testId?: string };

/** A strip whose lower part tucks under the composer. */
export const ComposerStatusBanner = ({ className, testId, ...rest }: ComposerStatusBannerProps) => (
  <div
    data-testid={testId}
    className={cn("mx-2 -mb-4 rounded-card border border-line-strong bg-canvas px-3 pt-2 pb-6", className)}
    {...rest}
  />
);
