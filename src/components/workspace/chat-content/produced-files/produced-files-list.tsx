import { ChevronDown } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";
import { foldedEntries, listedFiles } from "./collapse.ts";
import { ProducedFileEntry } from "./produced-file-entry.tsx";

type ProducedFilesListProps = {
  files: (ProducedFile | undefined)[] | undefined;
  /** What can be done with a file besides opening and saving it. Such files are always in view. */
  actionForFile?: (file: ProducedFile) => ReactNode;
  className?: string;
};

/** The files that an agent made. A long list begins folded. */
export function ProducedFilesList({ files = [], actionForFile, className }: ProducedFilesListProps) {
  const { t } = useTranslation("chat");
  const [isExpanded, setExpanded] = useState(false);
  const entries = listedFiles(files).map((file) => ({ file, action: actionForFile?.(file) }));
  if (!entries.length) return null;
  const folded = foldedEntries(entries);
  const shown = isExpanded ? entries : folded.shown;
  const isAlone = ({ name }: ProducedFile) => entries.filter(({ file }) => file.name === name).length === 1;
  return (
    <div className={cn("grid w-full max-w-[420px] grid-cols-1 gap-2", className)}>
      {shown.map(({ file, action }, at) => (
        <ProducedFileEntry
          key={`${file.path} ${at}`}
          file={file}
          action={action}
          showsMedia={entries.length === 1}
          showsFolder={!isAlone(file)}
        />
      ))}
      {folded.hidden > 0 && (
        <Button
          variant="ghost"
          size="sm"
          className="justify-self-start text-secondary has-[>svg]:px-4"
          data-testid="produced-files-toggle"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? t("producedFiles.showLess") : t("producedFiles.showMore", { count: folded.hidden })}
          <ChevronDown
            size={14}
            strokeWidth={1.75}
            className={cn("transition-transform", isExpanded && "rotate-180")}
          />
        </Button>
      )}
    </div>
  );
}

/** The same for screens beside the chat. */
export const ProducedFiles = ({ files }: { files: ProducedFile[] }) => <ProducedFilesList files={files} />;
