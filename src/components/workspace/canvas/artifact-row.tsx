import { useTranslation } from "#src/i18n/index.ts";
import type { ContentItem } from "#src/stores/workspace/index.ts";
import { typeMetaOf } from "./type-meta.ts";

type ArtifactRowProps = { item: ContentItem; onClick: () => void; formatTime: (createdAt: string) => string };

export function ArtifactRow({ item: { type, title, size, createdAt }, onClick, formatTime }: ArtifactRowProps) {
  const { t } = useTranslation();
  const { icon: Icon, color, labelKey } = typeMetaOf(type);
  return (
    <button
      type="button"
      className="flex w-full cursor-pointer items-center gap-3 rounded-control px-2 py-2 text-left hover:bg-fill/60"
      onClick={onClick}
    >
      <Icon size={18} strokeWidth={1.75} color={color} className="shrink-0" aria-hidden />
      <span className="grid min-w-0 flex-1">
        <span className="truncate text-small font-medium">{title}</span>
        <span className="truncate text-caption text-tertiary">{[t(labelKey), size].filter(Boolean).join(" · ")}</span>
      </span>
      <span className="shrink-0 text-caption text-tertiary tabular-nums">{formatTime(createdAt)}</span>
    </button>
  );
}
