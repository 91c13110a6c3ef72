import { LoaderCircle } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";

export const Spinner = ({ className }: { className?: string }) => (
  <LoaderCircle aria-hidden className={cn("motion-turn text-rest", className)} strokeWidth={1.75} />
);
