/**
 * Which room may import which. The lint rules are generated from this one table, because a narrower override
 * replaces a wider one instead of adding to it.
 */
export type Ban = { what: string; message: string } & ({ regex: string } | { group: string[] });

/** A folder of the repository, reached by its alias or by climbing out of one's own. */
const folder = (name: string, message: string): Ban => ({
  what: name,
  regex: `^(#${name}/|(\\.\\./)+${name}/)`,
  message,
});

/** A room of the pages, reached by alias or by a relative path. */
const pageRoom = (name: string, message: string): Ban => ({
  what: `src/${name}`,
  regex: `^(#src/|(\\.\\.?/)+(src/)?)${name}/`,
  message,
});

/** A room of the workspace with one door, its `index.ts`. Its `pages.ts` names the pages for the first screen. */
const behindDoor = (name: string): Ban => ({
  what: `inside of ${name}`,
  regex: `^((\\.\\./)+${name}/|#src/components/workspace/${name}/([^ip]|i[^n]|in[^d]|p[^a]|pa[^g]))`,
  message: `Others import only #src/components/workspace/${name}/index.ts; let it export what is needed.`,
});

const bans = {
  sidecar: folder("transfer-sidecar", "It runs in a process of its own; share records through shared/transfer."),
  host: folder("main", "Pages reach the host only through the bridge; add a call to its table in shared/bridge."),
  platform: folder("platform", "Only the host talks to the shell layer."),
  bridge: folder("bridge", "The bridge script is built by itself; share records through shared/."),
  pages: folder("src", "The host knows no pages; share records through shared/."),
  sim: folder("sim", "Product code never imports the simulated home; it speaks to it over sockets."),
  test: folder("test", "Product code never imports tests."),
  sessionCount: {
    what: "inside of the session",
    regex: "session/epoch\\.ts$",
    message: "A late answer is dropped by standingNow(); sessionKey() names what is kept for one session only.",
  },
  node: {
    what: "node",
    regex: "^node:",
    message: "This code also runs in a page; node belongs to main/ or platform/.",
  },
  react: {
    what: "react",
    regex: "^react(-dom)?(/|$)",
    message: "Keep this room pure; views are functions of its data.",
  },
  kitOnly: {
    what: "kit libraries",
    regex: "^(radix-ui|sonner)$",
    message: "Take the control from components/ui; only the kit knows these libraries.",
  },
  routes: pageRoom("routes", "Routes import everything else, never the reverse."),
  components: pageRoom("components", "This room ranks below components; let the component pass in what is needed."),
  features: pageRoom("components/([^u]|u[^i]|ui[^/])[^/]*", "The kit and what ranks with it know no feature."),
  siblings: {
    what: "features beside the kit",
    regex: "^(\\.\\./)+(app-crash-boundary|auth|dev|feedback|onboarding|preview|privacy|profile|workspace)/",
    message: "The kit knows no feature.",
  },
  insideFiles: behindDoor("files"),
  insidePhotos: behindDoor("photos"),
  files: {
    what: "files",
    regex: "^((\\.\\./)+|#src/components/workspace/)files/",
    message: "The files show pictures, never the reverse; what both need stands in a room of its own.",
  },
  hooks: pageRoom("hooks", "This room ranks below hooks."),
  stores: pageRoom("stores", "This room ranks below the stores; let the caller pass the store in."),
  services: pageRoom("services", "This room ranks below the services; use a registry that the service fills."),
  serviceUtils: {
    what: "src/utils that rank as services",
    regex: "utils/(connection|media|chat-text|chat)/",
    message: "utils/connection, utils/media, utils/chat-text and utils/chat rank as services.",
  },
} satisfies Record<string, Ban>;

type Room = { files: string[]; never: Ban[] };

const outside = [bans.host, bans.platform, bans.bridge, bans.sim, bans.test, bans.node, bans.sessionCount];
const doors = [bans.insideFiles, bans.insidePhotos];
const belowComponents = [...outside, bans.kitOnly, bans.components, bans.routes];

/** Later rooms replace earlier ones for the files that they name. */
export const rooms: Room[] = [
  {
    files: ["shared/**"],
    never: [bans.host, bans.platform, bans.bridge, bans.pages, bans.sim, bans.test, bans.node, bans.react],
  },
  { files: ["platform/**"], never: [bans.host, bans.bridge, bans.pages, bans.sim, bans.test] },
  // The host has a room of its own called "bridge", which a relative path may well mean.
  {
    files: ["main/**"],
    never: [{ ...bans.bridge, regex: "^#bridge/" }, bans.sidecar, bans.pages, bans.sim, bans.test],
  },
  {
    files: ["transfer-sidecar/**"],
    never: [bans.host, bans.platform, bans.bridge, bans.pages, bans.sim, bans.test, bans.react],
  },
  { files: ["bridge/**"], never: [bans.host, bans.platform, bans.pages, bans.sim, bans.test, bans.node, bans.react] },
  { files: ["sim/**"], never: [bans.host, bans.platform, bans.bridge, bans.pages, bans.test] },
  { files: ["src/**"], never: [...outside, bans.kitOnly, ...doors] },
  { files: ["src/components/**"], never: [...outside, bans.kitOnly, bans.routes, ...doors] },
  {
    files: ["src/components/workspace/files/**"],
    never: [...outside, bans.kitOnly, bans.routes, bans.insidePhotos],
  },
  { files: ["src/components/workspace/photos/**"], never: [...outside, bans.kitOnly, bans.routes, bans.files] },
  // Specimens are no product code. They play the scripts of the simulated device, which are plain data.
  {
    files: ["src/components/workspace/chat/dev/**"],
    never: [bans.host, bans.platform, bans.bridge, bans.routes, ...doors],
  },
  { files: ["src/hooks/**"], never: [...outside, bans.kitOnly, bans.features, bans.routes] },
  { files: ["src/stores/**"], never: [...belowComponents, bans.hooks] },
  { files: ["src/services/**"], never: [...belowComponents, bans.hooks, bans.stores] },
  {
    files: ["src/utils/**", "src/i18n/**", "src/constants/**"],
    never: [...belowComponents, bans.hooks, bans.stores, bans.services, bans.serviceUtils],
  },
  {
    files: ["src/utils/connection/**", "src/utils/media/**", "src/utils/chat-text/**"],
    never: [...belowComponents, bans.hooks, bans.stores],
  },
  {
    files: ["src/components/ui/**"],
    never: [...outside, bans.features, bans.siblings, bans.routes, bans.stores, bans.services, bans.serviceUtils],
  },
  {
    files: ["src/utils/chat/**"],
    never: [...belowComponents, bans.hooks, bans.stores, bans.services, bans.react],
  },
  // Tests may use the simulated home and the tools of their own world.
  { files: ["**/*.test.ts", "**/*.test.tsx"], never: [] },
];
