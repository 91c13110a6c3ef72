type Skill = { slug: string; display_name: string; description: string; [field: string]: unknown };

const skill = ({ slug, ...more }: Skill) => ({
  local_skill_id: `skill-${slug}`,
  slug,
  name: slug,
  state: "profile_local",
  profile_ref: "main",
  enabled_profile_refs: ["main"],
  reference_files: [],
  script_files: [],
  template_files: [],
  missing: false,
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
  }),
  skill({
    slug: "letters-in-short",
    display_name: "Letters in short",
    description: "Says in a few lines what scanned letters want",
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
    description: "Finds an evening on which everybody has time",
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
    enabled_profile_refs: [],
  }),
];
