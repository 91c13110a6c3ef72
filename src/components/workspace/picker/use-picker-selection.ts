import { useMemo, useState } from "react";

export const PICKER_LIMIT = 20;

/** Files in the order in which they were picked. When one is dropped, those behind it move up. */
export function usePickerSelection(limit = PICKER_LIMIT) {
  const [paths, setPaths] = useState<readonly string[]>([]);
  return useMemo(
    () => ({
      count: paths.length,
      canSelect: limit === 1 || paths.length < limit,
      isSelected: (path: string) => paths.includes(path),
      /** From 1 on; 0 is none. */
      indexOf: (path: string) => paths.indexOf(path) + 1,
      toggle: (path: string) =>
        setPaths((now) => {
          if (now.includes(path)) return now.filter((one) => one !== path);
          if (limit === 1) return [path];
          return now.length < limit ? [...now, path] : now;
        }),
      clear: () => setPaths([]),
      collect: () => [...paths],
    }),
    [paths, limit],
  );
}
