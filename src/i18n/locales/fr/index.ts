import type { LanguageTable } from "../../tables.ts";

export default {
  common: () => import("./common.json", { with: { type: "json" } }),
  error: () => import("./error.json", { with: { type: "json" } }),
} satisfies LanguageTable as LanguageTable;
