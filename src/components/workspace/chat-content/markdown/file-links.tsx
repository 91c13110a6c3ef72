import { type ReactNode, useContext } from "react";
import { useFilePreview } from "#src/components/preview/file-preview-context.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { inlineCodeLinkTarget } from "#src/utils/chat-text/agent-file-link.ts";
import { ProducedLinksContext } from "./surroundings.ts";

type FilePillProps = { path: string; name?: string; size?: number };

/** A file of the device inside a sentence. */
export function InlineFilePathLink({
  path,
  name = path.slice(path.lastIndexOf("/") + 1) || path,
  size,
}: FilePillProps) {
  const preview = useFilePreview();
  const meta = size === undefined ? { filename: name } : { filename: name, size };
  return (
    <button
      type="button"
      className="file-pill"
      title={path}
      disabled={!preview}
      onClick={() => preview?.openFilePreview(path, meta)}
    >
      <FileTypeIcon name={name} size={14} />
      <span className="truncate">{name}</span>
    </button>
  );
}

/** Inline code, or the file of this turn that it names. */
export function ProducedInlineCode({ token, children }: { token: string; children: ReactNode }) {
  const file = inlineCodeLinkTarget(token, useContext(ProducedLinksContext));
  return file ? <InlineFilePathLink {...file} /> : children;
}
