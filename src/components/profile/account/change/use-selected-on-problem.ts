import { useEffect, useRef } from "react";

/** For the field of a code: the next try replaces the wrong one. */
export function useSelectedOnProblem(problem: unknown) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (problem) field.current?.select();
  }, [problem]);
  return field;
}
