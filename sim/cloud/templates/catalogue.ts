import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";

/** Something that somebody shares for others to begin with. */
export type Template = {
  package_id: string;
  display_name: string;
  tagline: string;
  description: string;
  agent_form: "site" | "standard";
  category: string;
  source_type: "official" | "community";
  author: string;
  version: string;
  install_count: number;
  /** Days since its last change. */
  age: number;
  /** The file with its cover; without one it is drawn from its name. "none" has no cover. */
  art?: string;
  /** Why nobody gets it any more, though a list may still have it. */
  refusal?: string;
};

type Seed = [art: string, name: string, tagline: string, age: number, author: string];
const FIRST: Seed[] = [
  ["cabin", "A cabin to lend", "Who has it when, and where the key is", 0, "@ines"],
  ["cookbook", "Family cookbook", "Recipes by season, with their stories", 2, "Morvane"],
  ["wedding", "Wedding with answers", "An invitation that counts the guests", 3, "@paul_and_ines"],
  ["repair-cafe", "Repair café", "Who brings what, and who can fix it", 5, "@bringit"],
  ["long-table", "One long table", "A street eats together", 6, "@brooklane"],
  ["garden-diary", "Garden diary", "What was sown, and when it was eaten", 9, "Morvane"],
  ["band", "Band on tour", "Dates, songs and where to stand", 12, "@lateferries"],
  ["class", "A class and its parents", "Homework, trips and lost gloves", 14, "@class2b"],
  ["running", "Running together", "Who runs when, in any weather", 20, "@tenkm"],
];
const REFUSED: [name: string, refusal: string][] = [
  ["Street party", "TAKEN_DOWN"],
  ["Quiz night", "SECURITY_HOLD"],
  ["Lantern walk", "REGION_MISMATCH"],
  ["Chess corner", "PACKAGE_NOT_FOUND"],
  ["Old mill", "FORBIDDEN"],
];
const AGENTS: [name: string, tagline: string][] = [
  ["Keeper of the house", "Heating, repairs, bins and the garden"],
  ["Travel scout", "Compares trains, and knows when to book"],
  ["Reading partner", "Talks about books without telling the end"],
  ["旅行伙伴", "比较车次，提醒你什么时候订票"],
  ["Allotment neighbour", "Knows what to sow this week"],
  ["Homework listener", "Asks questions until it is clear"],
];
const THINGS = "Bakery,Choir,Kiosk,Library,Market,Museum,Playground,Sailing,Theatre,Workshop".split(",");
const KINDS = "by the river,in the yard,of friends,next door,on Sundays,for beginners,after dark".split(",");

const idOf = (name: string, at: number) =>
  `${
    name
      .toLowerCase()
      .replaceAll(/[^a-z]+/g, "-")
      .replaceAll(/^-|-$/g, "") || "template"
  }-${at}`;

function templateOf(at: number, seed: Partial<Template> & { display_name: string }): Template {
  const tagline = seed.tagline ?? "Made by someone who needed it, too";
  return {
    package_id: idOf(seed.display_name, at),
    tagline,
    description: `${tagline}.\n\nIt began with one household. Others have taken up the idea, each in their own words, pictures and colours.`,
    agent_form: "site",
    category: ["home", "family", "club"][at % 3]!,
    source_type: seed.author === "Morvane" ? "official" : "community",
    author: `@maker${at}`,
    version: `1.${at % 7}`,
    install_count: Math.round(48_000 / (at + 1)),
    age: at,
    ...seed,
  };
}

/** 200 of them, the most wanted first. */
export const TEMPLATES: readonly Template[] = [
  ...FIRST.map(([art, display_name, tagline, age, author]) => ({ art, display_name, tagline, age, author })),
  ...REFUSED.map(([display_name, refusal]) => ({ display_name, refusal })),
  { display_name: "A site without a picture", art: "none" },
  ...Array.from({ length: 135 }, (_, at) => ({
    display_name: `${THINGS[at % THINGS.length]} ${KINDS[at % KINDS.length]}`,
  })),
  ...AGENTS.map(([display_name, tagline]) => ({ display_name, tagline, agent_form: "standard" as const })),
  ...Array.from({ length: 44 }, (_, at) => ({
    display_name: `Helper ${KINDS[(at * 3) % KINDS.length]}`,
    agent_form: "standard" as const,
  })),
].map((seed, at) => templateOf(at, seed));

const PAINTS = ["#dcebf0", "#f5f0e6", "#e3ead7", "#f2d9cd", "#e6e0f0", "#f7e7b7"];
const INKS = ["#2f7a8c", "#b5651d", "#4c7a44", "#b6493a", "#6a5a9c", "#8a5600"];

/** A picture has no other fonts than those of the computer that shows it, or its own. */
function withFonts(svg: string): string {
  const { resolve } = createRequire(import.meta.url);
  const face = (family: string, file: string) =>
    `@font-face{font-family:${family};font-weight:100 900;src:url(data:font/woff2;base64,${readFileSync(resolve(file), "base64")})}`;
  const faces = [
    face("Inter", "@fontsource-variable/inter/files/inter-latin-wght-normal.woff2"),
    svg.includes("Garamond") && face("'EB Garamond'", "katex/dist/fonts/KaTeX_Main-Regular.woff2"),
  ];
  return svg.replace(/<svg[^>]*>/, (begin) => `${begin}<style>${faces.filter(Boolean).join("")}</style>`);
}

/** Its cover, or a plain drawn one with its name. */
export const coverOf = (template: Template): string => withFonts(drawingOf(template));

function drawingOf({ art, display_name, package_id }: Template): string {
  if (art) return readFileSync(join(import.meta.dirname, "art", `${art}.svg`), "utf8");
  const sum = createHash("sha256").update(package_id).digest().readUInt16BE();
  const [paint, ink] = [PAINTS[sum % PAINTS.length], INKS[(sum >> 3) % INKS.length]];
  const shapes = [0, 1, 2, 3].map((at) => {
    const [x, y, size] = [60 + ((sum >> at) % 5) * 62, 60 + ((sum >> (at + 2)) % 4) * 32, 24 + ((sum >> at) % 3) * 18];
    return at % 2
      ? `<rect x="${x}" y="${y}" width="${size}" height="${size}" rx="8" fill="${ink}" opacity=".${3 + at}"/>`
      : `<circle cx="${x}" cy="${y}" r="${size}" fill="${ink}" opacity=".${2 + at}"/>`;
  });
  const words = display_name.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 365 205"><rect width="365" height="205" fill="${paint}"/>${shapes.join("")}<text x="24" y="178" font-size="20" font-weight="700" font-family="Inter,sans-serif" fill="#1a2225">${words}</text></svg>`;
}
