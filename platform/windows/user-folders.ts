import type { PlaceKind } from "../folders.ts";
import { readUserText } from "./registry.ts";

const KEY = String.raw`Software\Microsoft\Windows\CurrentVersion\Explorer\User Shell Folders`;
const NAMES: [PlaceKind, string][] = [
  ["desktop", "Desktop"],
  ["documents", "Personal"],
  ["downloads", "{374DE290-123F-4565-9164-39C4925E467B}"],
  ["pictures", "My Pictures"],
  ["music", "My Music"],
  ["videos", "My Video"],
];

/** Where this user's folders are now. */
export const userFolders = (): Partial<Record<PlaceKind, string>> =>
  Object.fromEntries(
    NAMES.flatMap(([kind, name]) => {
      const path = readUserText(KEY, name);
      return path ? [[kind, path]] : [];
    }),
  );
