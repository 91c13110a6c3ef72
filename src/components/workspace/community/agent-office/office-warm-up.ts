import { useEffect } from "react";
import { warmOfficeUpAtIdle } from "./entry-warm-up.ts";

/** Whoever goes to the office for the first time today finds most of it here already. */
export function OfficeWarmUp(): null {
  useEffect(() => warmOfficeUpAtIdle(), []);
  return null;
}
