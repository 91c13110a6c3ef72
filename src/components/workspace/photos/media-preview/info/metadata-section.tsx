import { ChevronRight } from "lucide-react";
import { type ComponentType, useState } from "react";
import { useTranslation } from "#src/i18n/content.ts";
import type { MediaKind } from "../media-kind.ts";
import { mapAudioMetadata, mapImageMetadata, mapVideoMetadata } from "./metadata.ts";

const MAPS = { image: mapImageMetadata, video: mapVideoMetadata, audio: mapAudioMetadata };

type MetadataSectionProps = {
  kind: Exclude<MediaKind, "file">;
  /** What the device has read in the file. */
  exif: Readonly<Record<string, unknown>>;
  /** Draws one line of the list around it. */
  Row: ComponentType<{ label: string; value: string }>;
};

/** What a picture, film or sound tells of itself: its camera, its measures, its length. */
export function MetadataSection({ kind, exif, Row }: MetadataSectionProps) {
  const { t } = useTranslation("content");
  const [isOpen, setOpen] = useState(false);
  const rows = MAPS[kind](exif);
  if (rows.length === 0) return null;
  return (
    <section>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-8 w-full cursor-pointer items-center justify-between text-footnote font-medium text-secondary hover:text-primary"
        onClick={() => setOpen(!isOpen)}
      >
        {t(`mediaInfo.about.${kind}`)}
        <ChevronRight className={`size-3.5 transition-transform ${isOpen ? "rotate-90" : ""}`} aria-hidden />
      </button>
      {isOpen && (
        <dl>
          {rows.map(({ key, value = "-", valueKey }) => (
            <Row
              key={key}
              label={t(`mediaInfo.facts.${key}`)}
              value={valueKey ? t(`mediaInfo.words.${valueKey}`) : value}
            />
          ))}
        </dl>
      )}
    </section>
  );
}
