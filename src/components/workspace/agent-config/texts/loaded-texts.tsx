import type { ReactNode } from "react";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";

type LoadedTextsProps<Value> = {
  loaded: { value?: Value; error?: string } | undefined;
  onRetry: () => void;
  children: (value: Value) => ReactNode;
};

/** What an agent's page shows before its texts are there, and when they don't come. */
export function LoadedTexts<Value>({ loaded, onRetry, children }: LoadedTextsProps<Value>) {
  if (loaded?.value !== undefined) return children(loaded.value);
  if (loaded?.error === undefined) return <SkeletonText lines={5} className="pt-3" />;
  return <DataUnavailableState availability="error" message={loaded.error} onAction={onRetry} />;
}
