import { useAppLooks } from "#src/stores/portable-memory/app-looks.ts";
import { appName } from "./exclusions/use-exclusions.ts";

/** What people call a program that the journal knows by its file. Whoever shows it sees to it that its look is wanted. */
export function useAppNames(): (name: string) => string {
  const looks = useAppLooks();
  return (name) => looks[name]?.displayName ?? appName(name);
}
