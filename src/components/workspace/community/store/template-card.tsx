import { Globe, Plus } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/community.ts";
import type { ShareTemplate } from "#src/services/orvell-shares/index.ts";
import { editedAt } from "./edited-at.ts";

/** The grid of templates, also while they load. */
export const TEMPLATE_GRID = "grid grid-cols-3 gap-x-5 gap-y-6 pt-5 max-lg:grid-cols-2 max-sm:grid-cols-1";

type CoverProps = { address: string; alt?: string; className?: string };

/** The picture of a template; a globe where there is none. */
export function TemplateCover({ address, alt = "", className }: CoverProps) {
  const [failed, setFailed] = useState<string>();
  return (
    <span className={cn("relative grid place-items-center overflow-hidden bg-fill text-rest", className)}>
      {address && address !== failed ? (
        <img
          src={address}
          alt={alt}
          loading="lazy"
          decoding="async"
          className="absolute inset-0 size-full object-cover"
          onError={() => setFailed(address)}
        />
      ) : (
        <Globe aria-hidden className="size-8" strokeWidth={1.25} />
      )}
      <span className="absolute inset-0 rounded-[inherit] border border-line" />
    </span>
  );
}

type AgentTemplateCardProps = { template: ShareTemplate; now: number; onClick: () => void; onQuickAdd: () => void };

export function AgentTemplateCard({ template, now, onClick, onQuickAdd }: AgentTemplateCardProps) {
  const { t } = useTranslation("community");
  const { display_name: name, cover_url, published_at } = template;
  return (
    <article className="group/template relative">
      <button
        type="button"
        className="block w-full cursor-pointer rounded-card text-left outline-offset-4"
        onClick={onClick}
      >
        <TemplateCover address={cover_url} className="mb-2.5 aspect-[365/205] w-full rounded-card" />
        <span dir="auto" title={name} className="block truncate text-left text-small font-medium">
          {name}
        </span>
        <span className="block text-caption text-tertiary">{editedAt(published_at, now, t)}</span>
      </button>
      <Button
        variant="outline"
        size="sm"
        // The template's own page has the same. Beside a narrow card's name there is no room, but on its picture.
        className="absolute right-0 bottom-0 opacity-0 max-xl:right-2 max-xl:bottom-13.5 touch:hidden group-focus-within/template:opacity-100 group-hover/template:opacity-100"
        aria-label={t("site.remixNamed", { name })}
        onClick={onQuickAdd}
      >
        <Plus aria-hidden />
        {t("site.remix")}
      </Button>
    </article>
  );
}

/** Eight cards that are still to come. */
export const StoreTemplateSkeleton = () => (
  <div className={TEMPLATE_GRID}>
    {Array.from({ length: 8 }, (_, at) => (
      <div key={at}>
        <Skeleton className="mb-2.5 aspect-[365/205] w-full rounded-card" />
        <Skeleton className="h-9 w-1/2" />
      </div>
    ))}
  </div>
);
