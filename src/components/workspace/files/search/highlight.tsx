import { cn } from "#src/components/ui/class-names.ts";
import { type HighlightSegment, parseSnippetSegments, splitTextByKeyword } from "#src/utils/device-files/highlight.ts";

type HighlightSegmentsProps = { segments: readonly HighlightSegment[]; variant: "filename" | "snippet" };

/** A text in which the words that were found stand out. */
export const HighlightSegments = ({ segments, variant }: HighlightSegmentsProps) =>
  segments.map(({ text, highlighted }, at) =>
    highlighted ? (
      <mark
        key={at}
        className={cn("rounded-[3px] bg-brand-soft text-inherit", variant === "snippet" && "font-medium text-primary")}
      >
        {text}
      </mark>
    ) : (
      text
    ),
  );

export const FileNameKeywordHighlight = ({ text, keyword }: { text: string; keyword: string }) => (
  <HighlightSegments segments={splitTextByKeyword(text, keyword)} variant="filename" />
);

export const SnippetHighlight = ({ snippet, keyword }: { snippet: string; keyword: string }) => (
  <HighlightSegments segments={parseSnippetSegments(snippet, keyword)} variant="snippet" />
);
