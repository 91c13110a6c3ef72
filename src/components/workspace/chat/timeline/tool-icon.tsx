import {
  Blocks,
  Brain,
  Brush,
  FileText,
  Globe,
  Image,
  type LucideIcon,
  PencilLine,
  Search,
  Terminal,
} from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { resolveToolIconType, type ToolIconType } from "#src/utils/chat/timeline/views/tool-icon.ts";

const icons: Record<ToolIconType, LucideIcon> = {
  canvas: Brush,
  "edit-file": PencilLine,
  "open-browser": Globe,
  "other-tool": Blocks,
  "read-file": FileText,
  "run-command": Terminal,
  search: Search,
  thinking: Brain,
  "view-image": Image,
};

type ToolIconProps = { name?: string; type?: ToolIconType; className?: string | undefined };

/** Takes the colour of the text around it. */
export function ToolIcon({ name, type = resolveToolIconType(name), className }: ToolIconProps) {
  const Icon = icons[type];
  return <Icon aria-hidden data-tool-icon-type={type} className={cn("size-4", className)} />;
}
