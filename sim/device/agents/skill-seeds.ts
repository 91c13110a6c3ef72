export type Skill = ReturnType<typeof skill>;
type Seed = { slug: string; display_name: string; description: string; [field: string]: unknown };

const skill = ({ slug, ...more }: Seed) => ({
  local_skill_id: `skill-${slug}`,
  slug,
  name: slug,
  state: "profile_local",
  profile_ref: "main",
  /** Whoever has a copy of it, when those are several. */
  profiles: [] as string[],
  enabled_profile_refs: ["main"],
  reference_files: [],
  script_files: [],
  template_files: [],
  missing: false as boolean,
  readonly: false,
  version: "1.0.0",
  ...more,
});

const fromStore = (id: string) => ({
  state: "trevant_managed",
  sidecar: { hub_skill_id: id, author_handle: "morvane" },
});
const needs = (mode: string, ...apps: string[]) => ({
  connector_visibility: { mode, targets: apps.map((target_id) => ({ target_kind: "app", target_id })) },
});

/** What the agents of the house have learnt. */
export const SKILLS = [
  skill({
    slug: "weekly-dinners",
    display_name: "Weekly dinners",
    description: "Plans seven dinners from what is in the pantry",
    category: "Home",
  }),
  skill({
    slug: "letters-in-short",
    display_name: "Letters in short",
    description: "Says in a few lines what scanned letters want",
    category: "Home",
    ...fromStore("letters"),
  }),
  skill({
    slug: "receipts-to-table",
    display_name: "Receipts to table",
    description: "Sorts receipts by month and shop, ready for the tax return",
    ...fromStore("receipts"),
  }),
  skill({
    slug: "mail-digest",
    display_name: "Mail digest",
    description: "Reads the day’s mail and lists what needs an answer",
    ...fromStore("mail"),
    ...needs("any", "gmail", "outlook", "feishu"),
  }),
  skill({
    slug: "free-evening",
    display_name: "Free evening",
    description: "Finds an evening when everyone is free",
    ...needs("all_enabled", "google-calendar"),
  }),
  skill({
    slug: "research",
    display_name: "Research",
    description: "Compares sources and cites them",
    state: "bundled",
    enabled_profile_refs: ["main", "scout", "keeper"],
  }),
  skill({
    slug: "price-watch",
    display_name: "Price watch",
    description: "Looks for a thing in many shops and tells when it gets cheaper",
    profile_ref: "scout",
    enabled_profile_refs: ["scout"],
  }),
  skill({
    slug: "garden-log",
    display_name: "Garden log",
    description: "Keeps what was sown and when",
    category: "Home",
    enabled_profile_refs: [],
  }),
  skill({
    slug: "energy-report",
    display_name: "Energy report",
    description: "Compares bills, meters and the weather, and finds what changed",
    category: "Home",
    profile_ref: "keeper",
    enabled_profile_refs: ["keeper"],
  }),
  skill({
    slug: "type-plates",
    display_name: "Type plates",
    description: "Reads model and serial number from a photo",
    category: "Home",
    ...fromStore("plates"),
    profiles: ["main", "keeper"],
    enabled_profile_refs: ["main", "keeper"],
  }),
  skill({
    slug: "tax-tables",
    display_name: "Tables for the tax office",
    description: "",
    path: "Household / Taxes / skill",
    state: "external",
  }),
  skill({
    slug: "manuals",
    display_name: "Manuals in your language",
    description: "Tolv takes it over at its next start",
    state: "orvell_pending",
    enabled_profile_refs: [],
  }),
  skill({
    slug: "old-recipes",
    display_name: "Old recipes",
    description: "Its files aren’t there any more",
    ...fromStore("recipes"),
    missing: true,
  }),
  skill({
    slug: "calendar",
    display_name: "Calendar",
    description: "Knows weekdays, holidays and time zones",
    state: "preset",
    enabled_profile_refs: ["main", "scout", "keeper"],
  }),
];
