import { readFileSync } from "node:fs";
import { join } from "node:path";

export type StoreApp = {
  asset_id: string;
  release_id: string;
  slug: string;
  name: string;
  description: string;
  icon_emoji: string;
  version: string;
  arch: string;
  size_bytes: number;
  install_count: number;
  source: "operator" | "community";
  /** What is on its pictures; none for apps without any. */
  scene: string;
};

type Seed = [slug: string, name: string, description: string, emoji: string, scene: string, version: string];

/** Those that the store shows first. */
const FIRST: Seed[] = [
  [
    "herb-garden",
    "Herb garden",
    "Knows what grows on your window sill, and when it is thirsty.",
    "🪴",
    "herb-garden",
    "2.1",
  ],
  ["ops-workbench", "Workbench", "What runs on your device, and what it needs", "🧰", "hut", "1.4"],
  ["ridev-action-dashboard", "Today", "The day of the whole family on one page", "🗓️", "autumn", "3.0"],
  ["soup-of-the-day", "Soup of the day", "Cooks with what is left in the pantry", "🍲", "soup", "1.2"],
  ["chore-wheel", "Chore wheel", "Draws who does what on Sunday", "🎡", "cat", "1.3"],
  ["bike-garage", "Bike garage", "Which bicycle needs what, and since when", "🚲", "bike", "2.0"],
  ["birthday-cakes", "Birthday cakes", "Who likes which cake, and when to bake it", "🎂", "cake", "1.0"],
  ["stove-log", "Stove log", "Wood, ash and warm evenings", "🔥", "stove", "1.1"],
  ["boat-days", "Boat days", "Wind, water and who comes along", "⛵", "boat", "1.5"],
  ["receipts", "Receipts", "Keeps warranties until they end", "🧾", "receipt", "2.2"],
];
const COMMUNITY: Seed[] = [
  ["kitchen-radio", "Kitchen radio", "Six stations and a sleep timer", "📻", "plate", "1.0"],
  ["tulip-calendar", "Tulip calendar", "When which bulb goes into the ground", "🌷", "tulips", "0.9"],
];

const THINGS = "Bread,Books,Films,Plants,Tools,Trips,Songs,Games,Shoes,Keys,Meters,Letters".split(",");
const KINDS = "diary,counter,calendar,list,map,planner,timer,album,scales".split(",");

const appOf = (seed: Seed, at: number, source: StoreApp["source"]): StoreApp => {
  const [slug, name, description, icon_emoji, scene, version] = seed;
  return {
    asset_id: `qapp-${slug}`,
    release_id: `rel-${slug}-${version}`,
    slug,
    name,
    description,
    icon_emoji,
    version,
    arch: slug === "boat-days" ? "x86_64" : "arm64",
    size_bytes: (6 + ((at * 7) % 40)) * 1024 * 1024,
    install_count: 5000 - at * 37,
    source,
    scene,
  };
};

const made = (count: number, from: number): Seed[] =>
  Array.from({ length: count }, (_, at) => {
    const [thing, kind] = [THINGS[(at + from) % THINGS.length] ?? "", KINDS[(at * 5 + from) % KINDS.length] ?? ""];
    const name = `${thing} ${kind}`;
    const slug = `${name.toLowerCase().replace(" ", "-")}-${at + from}`;
    return [slug, name, `A small ${kind} for ${thing.toLowerCase()}`, "", "", "1.0"];
  });

/** 120 apps, the most wanted first; 30 of them come from users. */
export const CATALOGUE: readonly StoreApp[] = [
  ...FIRST.map((seed, at) => appOf(seed, at, "operator")),
  ...made(80, 0).map((seed, at) => appOf(seed, at + 10, "operator")),
  ...[...COMMUNITY, ...made(28, 80)].map((seed, at) => appOf(seed, at + 90, "community")),
];

const GROUNDS = ["#16485a", "#4a3a5c", "#5b3f2f", "#2f4f3a", "#3c4763"];
const read = (file: string) => readFileSync(join(import.meta.dirname, "art", file), "utf8");

/** The wide picture of an app, with room for its name at the left. */
export function bannerOf({ slug, scene }: StoreApp): string {
  if (slug === "herb-garden") return read("herb-garden-banner.svg");
  const ground = GROUNDS[slug.length % GROUNDS.length];
  const inner = read(`${scene}.svg`).replace(
    /<svg [^>]*>/,
    '<svg x="500" y="0" width="408" height="302" viewBox="0 0 400 300" preserveAspectRatio="xMidYMid slice">',
  );
  const fade = `<linearGradient id="fade"><stop offset="0" stop-color="${ground}"/><stop offset="1" stop-color="${ground}" stop-opacity="0"/></linearGradient>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 908 302" width="908" height="302"><defs>${fade}</defs><rect width="908" height="302" fill="${ground}"/>${inner}<rect x="498" width="240" height="302" fill="url(#fade)"/></svg>`;
}
export const coverOf = ({ scene }: StoreApp): string => read(`${scene === "herb-garden" ? "tulips" : scene}.svg`);
