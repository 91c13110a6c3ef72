import { Skeleton } from "#src/components/ui/skeleton.tsx";

const SECTIONS = [
  ["w-2/3", "w-1/2", "w-3/5", "w-2/5"],
  ["w-3/5", "w-1/2", "w-2/3"],
];

export const AgentChatFilesSkeleton = () => (
  <div aria-busy className="grid gap-6 px-4 py-4">
    {SECTIONS.map((rows) => (
      <div key={rows.length} className="grid gap-4">
        <div className="flex justify-between">
          <Skeleton className="h-3.5 w-32" />
          <Skeleton className="h-3.5 w-10" />
        </div>
        {rows.map((width) => (
          <div key={width} className="flex items-center gap-3">
            <Skeleton className="size-10 rounded-control" />
            <div className="grid flex-1 gap-2">
              <Skeleton className={`h-3.5 ${width}`} />
              <Skeleton className="h-3 w-16" />
            </div>
            <Skeleton className="size-6" />
          </div>
        ))}
      </div>
    ))}
  </div>
);
