import { ChevronRight, File, FileText, Folder } from "lucide-react";
import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { LongText } from "#src/components/workspace/chat-content/long-text.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/agent.ts";
import { agentKey, type AgentPlace, clientOf } from "#src/stores/agent-texts/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import type { AgentSkill } from "./agent-skill.ts";
import {
  decodeContent,
  isBinaryFile,
  isFolder,
  isMarkdownFile,
  readSkillFiles,
  type SkillFileNode,
} from "./skill-files.ts";

type SkillDetailProps = { skill: AgentSkill; place: AgentPlace; onBack: () => void };

/** One skill, with the files of which it is made. */
export function SkillDetail({ skill, place, onBack }: SkillDetailProps) {
  const { t } = useTranslation("agent");
  const [open, setOpen] = useState<{ path: string; node: SkillFileNode }>();
  const files = useLoaded(`skill files ${agentKey(place)} ${skill.id}`, async () =>
    readSkillFiles(await clientOf(place).getLocalSkillFiles(skill.id)),
  );
  if (open) {
    return (
      <AgentPage title={open.node.name} onBack={() => setOpen(undefined)}>
        <FileContentPreview {...open} skill={skill} place={place} />
      </AgentPage>
    );
  }
  return (
    <AgentPage title={skill.name} onBack={onBack} intro={skill.description}>
      {files.hasFailed ? (
        <DataUnavailableState availability="error" onAction={files.retry} />
      ) : !files.value ? (
        <SkeletonText lines={4} />
      ) : files.value.length === 0 ? (
        <EmptyState icon={FileText} title={t("skills.noFiles")} />
      ) : (
        <ul className="-mx-4 overflow-hidden rounded-card border border-line-strong">
          {files.value.map((node) => (
            <FileTreeNode
              key={node.name}
              node={node}
              path={node.name}
              level={0}
              onSelect={(path, chosen) => setOpen({ path, node: chosen })}
            />
          ))}
        </ul>
      )}
    </AgentPage>
  );
}

type FileTreeNodeProps = {
  node: SkillFileNode;
  path: string;
  level: number;
  onSelect: (path: string, node: SkillFileNode) => void;
};

/** A row; what a folder holds follows it. */
function FileTreeNode({ node, path, level, onSelect }: FileTreeNodeProps) {
  const [isUnfolded, setUnfolded] = useState(level === 0);
  const holdsFiles = isFolder(node);
  const Icon = holdsFiles ? Folder : File;
  return (
    <li className={cn(level === 0 && "border-b border-line last:border-b-0")}>
      <button
        type="button"
        aria-expanded={holdsFiles ? isUnfolded : undefined}
        className="flex min-h-10 w-full cursor-pointer items-center gap-2 py-2 pr-4 text-left text-small -outline-offset-3 transition-colors hover:bg-fill"
        style={{ paddingLeft: 12 + 16 * level }}
        onClick={() => (holdsFiles ? setUnfolded(!isUnfolded) : onSelect(path, node))}
      >
        <ChevronRight
          aria-hidden
          className={cn(
            "size-3.5 shrink-0 text-rest transition-transform",
            isUnfolded && "rotate-90",
            !holdsFiles && "invisible",
          )}
        />
        <Icon aria-hidden className="size-4 shrink-0 text-rest" strokeWidth={1.75} />
        <span className="min-w-0 flex-1 truncate">{node.name}</span>
        {!holdsFiles && node.size !== undefined && (
          <span className="text-caption text-tertiary tabular-nums">{formatBytes(node.size)}</span>
        )}
      </button>
      {holdsFiles && isUnfolded && (
        <ul>
          {node.children.map((child) => (
            <FileTreeNode
              key={child.name}
              node={child}
              path={`${path}/${child.name}`}
              level={level + 1}
              onSelect={onSelect}
            />
          ))}
        </ul>
      )}
    </li>
  );
}

type FileContentPreviewProps = { node: SkillFileNode; path: string; skill: AgentSkill; place: AgentPlace };

function FileContentPreview({ node, path, skill, place }: FileContentPreviewProps) {
  const { t } = useTranslation("agent");
  const isBinary = isBinaryFile(node.name);
  const content = useLoaded(`skill file ${agentKey(place)} ${skill.id} ${path}`, async () =>
    isBinary ? "" : decodeContent(await clientOf(place).getLocalSkillFileContent(skill.id, path)),
  );
  if (isBinary) {
    return (
      <EmptyState
        icon={File}
        title={t("skills.binary")}
        description={node.size === undefined ? undefined : formatBytes(node.size)}
      />
    );
  }
  const text = content.value ?? node.content;
  if (content.hasFailed && !text) return <DataUnavailableState availability="error" onAction={content.retry} />;
  if (text === undefined) return <SkeletonText lines={6} />;
  if (!text) return <EmptyState icon={FileText} title={t("skills.emptyFile")} />;
  return (
    <div
      dir="auto"
      className={cn(
        "text-left whitespace-pre-wrap wrap-anywhere select-text",
        isMarkdownFile(node.name) ? "text-small" : "font-mono text-footnote",
      )}
    >
      <LongText text={text} />
    </div>
  );
}
