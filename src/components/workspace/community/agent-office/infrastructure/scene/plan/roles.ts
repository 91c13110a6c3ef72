import type { Triple } from "../../../domain/geometry.ts";
import type { Solid } from "./solids.ts";

/** What drawn furniture is made of. */
const roles = {
  metal: "#8C989B",
  dark: "#39454B",
  white: "#F1EFE8",
  paper: "#F6F3EA",
  wood: "#D9AE74",
  "wall-wood": "#CB9F6C",
  brass: "#C9A45C",
  "bench-wood": "#CB9F6C",
  "bench-metal": "#4B5960",
  "meeting-top": "#D9AE74",
  "meeting-leg": "#4B5960",
  "divider-panel": "#E0BC88",
  "divider-frame": "#D9AE74",
  "mat-border": "#418696",
  "mat-blue": "#4FA5B4",
  "mat-stripe": "#8CC4CD",
  aqua: "#8FAE9E",
  water: "#AFCBCF",
  screen: "#418696",
  /** Of the same colour, but it doesn't shine. */
  button: "#418696",
  glass: "#CFE3E5",
  "wall-glass": "#E9F0EF",
} as const;
export type Role = keyof typeof roles;

const made = (role: Role): Pick<Solid, "colour" | "isClear" | "isLit"> => ({
  colour: roles[role],
  ...(role.endsWith("glass") ? { isClear: true } : {}),
  ...(role === "screen" ? { isLit: true } : {}),
});

export const box = (at: Triple, size: Triple, role: Role, turn = 0): Solid => ({ at, size, turn, ...made(role) });
/** A cylinder along an axis, as thick at one end as at the other. */
export const rod = (along: "x" | "y" | "z", at: Triple, long: number, thick: number, role: Role): Solid => {
  const size = (["x", "y", "z"] as const).map((axis) => (axis === along ? long : thick)) as [number, number, number];
  return { at, size, round: along, ...made(role) };
};
/** It stands, and is as wide as it is told at its top and at its foot. */
export const cone = (at: Triple, [top, foot, high]: Triple, role: Role): Solid => ({
  ...rod("y", at, high, foot, role),
  taper: top / foot,
});
