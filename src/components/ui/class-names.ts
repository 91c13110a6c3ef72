import { clsx, type ClassValue } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ["caption", "footnote", "small", "body", "title", "page", "display"],
      radius: ["chip", "control", "card", "composer", "bubble", "dialog"],
      shadow: ["sheet", "control", "float"],
    },
  },
});

/** Joins class lists; of two that set the same thing the later one wins, so callers can restyle a control. */
export const cn = (...classes: ClassValue[]): string => merge(clsx(classes));
