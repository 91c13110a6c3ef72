import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import day from "./day.webp?inline";
import night from "./night.webp?inline";

/** What shows through the veil until the office itself is drawn: itself, so small that nothing can be made out. */
export const OfficeFromAfar = ({ hour }: { hour: number }) => (
  <img
    alt=""
    src={officeTimeOfDayFromHour(hour).darkMode ? night : day}
    className="absolute inset-0 size-full object-cover"
  />
);
