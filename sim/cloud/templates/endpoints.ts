import { noBody, routesOf } from "../../http/routes.ts";
import type { Cloud } from "../cloud.ts";
import { cloudApiEnvelope, Refusal } from "../envelopes.ts";
import { bearerOfAnyFamily, family, pages } from "../families.ts";
import { coverOf, type Template, TEMPLATES } from "./catalogue.ts";

const BASE = "/agent/v1/api/orvell/shares";
const DAY = 86_400;

const listed = (cloud: Cloud, { author: _author, age, art, refusal: _refusal, ...template }: Template) => ({
  ...template,
  tags: [],
  cloned: false,
  cover_url: art === "none" ? "" : `${cloud.url()}/sim/templates/${template.package_id}/cover.svg`,
  published_at: new Date((cloud.now() - age * DAY - 3600) * 1000).toISOString(),
  manifest_summary: {},
});

const STATUS = { PACKAGE_NOT_FOUND: "not_found", FORBIDDEN: "forbidden" } as const;

/** Templates that others share, and what there is to say about each. */
export const templateShares = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", BASE, noBody, ({ query }, { cloud }) => {
    const q = query.get("q")?.trim().toLowerCase() ?? "";
    const form = query.get("agent_form");
    const size = Math.min(Number(query.get("page_size")) || 20, 100);
    const start = (Math.max(Number(query.get("page")) || 1, 1) - 1) * size;
    const found = TEMPLATES.filter(
      ({ display_name, tagline, agent_form }) =>
        (!form || agent_form === form) && `${display_name} ${tagline}`.toLowerCase().includes(q),
    );
    return { items: found.slice(start, start + size).map((one) => listed(cloud, one)), total: found.length };
  }),
  route("GET", `${BASE}/:id`, noBody, ({ params }, { cloud }) => {
    const template = TEMPLATES.find(({ package_id }) => package_id === params.id);
    const refusal = template ? template.refusal : "PACKAGE_NOT_FOUND";
    if (!template || refusal) {
      throw new Refusal(STATUS[refusal as keyof typeof STATUS] ?? "conflict", refusal ?? "");
    }
    const { published_at, ...summary } = listed(cloud, template);
    const release_id = `${template.package_id}-${template.version}`;
    return {
      ...summary,
      slug: template.package_id,
      published_at,
      author_display_name: template.author,
      current_release_id: release_id,
      current_release: {
        release_id,
        version: template.version,
        released_at: published_at,
        current: true,
        cloneable: true,
      },
    };
  }),
]);

export const templatePages = pages([
  routesOf<Cloud>()("GET", "/sim/templates/:id/cover.svg", noBody, ({ params }) => {
    const template = TEMPLATES.find(({ package_id }) => package_id === params.id);
    if (!template || template.art === "none") return { status: 404 };
    return { status: 200, headers: { "content-type": "image/svg+xml" }, bytes: coverOf(template) };
  }),
]);
