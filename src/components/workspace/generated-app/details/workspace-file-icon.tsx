import { Braces, File, FileCode, FileCog, FileImage, FileText, type LucideIcon } from "lucide-react";

const kinds: [RegExp, LucideIcon][] = [
  [/\.ya?ml$/i, FileCog],
  [/\.json$/i, Braces],
  [/\.(?:svg|png|jpe?g|webp)$/i, FileImage],
  [/\.(?:[cm]?[jt]sx?|css|html?|py|go|rs|sh|sql|java|rb|php|vue|svelte|toml)$/i, FileCode],
  [/\.(?:log|md|txt)$/i, FileText],
];

export function WorkspaceFileIcon({ name }: { name: string }) {
  const Icon = kinds.find(([end]) => end.test(name))?.[1] ?? File;
  return <Icon aria-hidden size={18} strokeWidth={1.5} className="shrink-0 text-rest" />;
}
