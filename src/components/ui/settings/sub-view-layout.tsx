import { ArrowLeft } from "lucide-react";
import { type ReactNode, useContext } from "react";
import { Button } from "../button.tsx";
import { cn } from "../class-names.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { ProfileShellHeaderContext } from "./page-header.ts";

type SubViewLayoutProps = {
  title?: ReactNode;
  description?: ReactNode;
  /** A second-level page has one; a first-level section is left by the sidebar. */
  onBack?: (() => void) | undefined;
  backLabel?: string | undefined;
  actions?: ReactNode;
  showTitle?: boolean | undefined;
  className?: string | undefined;
  children?: ReactNode;
};

/** A settings page: one header row where it has something to show, then the content. The dialog scrolls it. */
export function SubViewLayout({
  title,
  description,
  onBack,
  backLabel,
  actions,
  showTitle = onBack !== undefined,
  className,
  children,
}: SubViewLayoutProps) {
  const { t } = useTranslation();
  const shellHasHeader = useContext(ProfileShellHeaderContext);
  const heading = !shellHasHeader && showTitle && title;
  const back = !shellHasHeader && onBack;
  return (
    <div className={cn("flex flex-col gap-6", className)}>
      {(heading || back || actions || description) && (
        <div className="flex items-start gap-2">
          {back && (
            <Button
              variant="ghost"
              size="toolbar-icon"
              className="-my-1 -ml-2"
              aria-label={backLabel ?? t("back")}
              onClick={back}
            >
              <ArrowLeft />
            </Button>
          )}
          <div className="min-w-0 flex-1">
            {heading && <h1 className="text-title font-semibold wrap-anywhere">{heading}</h1>}
            {description && <p className="text-footnote text-secondary">{description}</p>}
          </div>
          {actions}
        </div>
      )}
      {children}
    </div>
  );
}
