import { create } from "zustand";
import { isAt } from "./nav-entries.ts";
import type { RailMode } from "./rail-mode-tabs.tsx";

type RailLibrary = {
  mode: RailMode;
  /** Where the library draws its tree, while the rail shows it. */
  slot: HTMLElement | null;
  /** Where it shows a file beside the current page. */
  beside: HTMLElement | null;
};

/** The rail's side for the library, which comes after the first screen. */
export const useRailLibrary = create<RailLibrary>(() => ({ mode: "agent", slot: null, beside: null }));

export const isContextLibraryRoute = (pathname: string): boolean => isAt(pathname, { href: "/workspace/files" });
