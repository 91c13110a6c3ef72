import { type ReactNode, useId, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/profile.ts";

type AlongProps = {
  title: string;
  /** What it is, in short. */
  summary: ReactNode;
  on: boolean;
  disabled?: boolean;
  onChange: (on: boolean) => void;
  /** All of it, to be read before it goes. */
  details?: (() => ReactNode) | undefined;
  children?: ReactNode;
};

/** Something that goes along with a report, unless the user takes it out. */
export function Along({ title, summary, on, disabled = false, onChange, details, children }: AlongProps) {
  const { t } = useTranslation("profile");
  const [isShown, setShown] = useState(false);
  const id = useId();
  return (
    <div className="border-b border-line py-3 last:border-b-0">
      <div className="flex items-center gap-4">
        <div className="min-w-0 flex-1">
          <div id={id} className="text-small text-primary">
            {title}
          </div>
          <div className="text-footnote wrap-anywhere text-tertiary">{summary}</div>
        </div>
        {details && on && (
          <Button
            variant="link"
            size="auto"
            className="text-footnote"
            aria-expanded={isShown}
            onClick={() => setShown(!isShown)}
          >
            {t(isShown ? "help.form.hide" : "help.form.show")}
          </Button>
        )}
        <Switch ariaLabel={title} checked={on} disabled={disabled} onCheckedChange={onChange} />
      </div>
      {on && children}
      {on && isShown && details && (
        <div className="mt-2 max-h-48 overflow-auto rounded-control bg-fill p-3 font-mono text-caption whitespace-pre-wrap wrap-anywhere text-primary select-text">
          {details()}
        </div>
      )}
    </div>
  );
}
