import { randomUUID } from "node:crypto";
import { count, filledText, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../http/routes.ts";
import type { Cloud } from "./cloud.ts";
import { cloudApiEnvelope, Refusal } from "./envelopes.ts";
import { bearerOfAnyFamily, family } from "./families.ts";
import type { Account, OfficeLayoutRow } from "./state.ts";

const MOST = 12;
const PATH = "/agent/v1/api/office/layouts";
const noContent = { schema_version: 1, objects: [], rugs: [], lights: [] };
/** Everybody has these; the client knows how they are furnished. */
const systemLayouts = [
  { id: "town-default-v1", name: "Tolv office", is_default: true },
  { id: "town-default-v2", name: "Tolv studio", is_default: false },
].map((own) => ({
  ...own,
  is_system: true,
  deletable: false,
  editable: false,
  schema_version: 1,
  payload: noContent,
  revision: 1,
  created_at: "2026-01-01T00:00:00.000Z",
  updated_at: "2026-01-01T00:00:00.000Z",
}));

const shown = ({ owner: _owner, ...row }: OfficeLayoutRow) => ({
  ...row,
  is_system: false,
  is_default: false,
  deletable: true,
  editable: true,
  schema_version: 1,
});
const rowsOf = ({ state }: Cloud, account: Account) => state.officeLayouts.filter(({ owner }) => owner === account.id);
function rowOf(cloud: Cloud, account: Account, id: string, revision: number): OfficeLayoutRow {
  if (systemLayouts.some((one) => one.id === id)) throw new Refusal("forbidden", "OLY0002");
  const row = rowsOf(cloud, account).find((one) => one.id === id);
  if (!row) throw new Refusal("not_found", "OLY0001");
  if (row.revision !== revision) throw new Refusal("conflict", "OLY0005");
  return row;
}
const now = (cloud: Cloud) => new Date(cloud.now() * 1000).toISOString();

/** How accounts have furnished the office of their agents. */
export const officeLayouts = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", PATH, noBody, (_asked, { cloud, account }) => ({
    layouts: [...systemLayouts, ...rowsOf(cloud, account).map(shown)],
    active_layout_id: cloud.state.activeOfficeLayouts[account.id] ?? "town-default-v1",
    can_edit_default: false,
  })),
  route(
    "POST",
    PATH,
    record({ name: text(400), payload: plainRecord, source_layout_id: optional(text(200)) }),
    ({ body }, { cloud, account }) => {
      if (rowsOf(cloud, account).length >= MOST) throw new Refusal("conflict", "OLY0003");
      const at = now(cloud);
      const row = { ...body, id: randomUUID(), owner: account.id, revision: 1, created_at: at, updated_at: at };
      cloud.state.officeLayouts.push(row);
      return { layout: shown(row) };
    },
  ),
  route("PUT", `${PATH}/active`, record({ layout_id: filledText(200) }), ({ body }, { cloud, account }) => {
    const own = [...systemLayouts, ...rowsOf(cloud, account)];
    if (!own.some(({ id }) => id === body.layout_id)) throw new Refusal("not_found", "OLY0001");
    cloud.state.activeOfficeLayouts[account.id] = body.layout_id;
    return {};
  }),
  route(
    "PATCH",
    `${PATH}/:id`,
    record({ revision: count, name: optional(text(400)), payload: optional(plainRecord) }),
    ({ body: { revision, ...change }, params }, { cloud, account }) => {
      const row = rowOf(cloud, account, params.id, revision);
      Object.assign(row, change, { revision: revision + 1, updated_at: now(cloud) });
      return { layout: shown(row) };
    },
  ),
  route("DELETE", `${PATH}/:id`, noBody, ({ params, query }, { cloud, account }) => {
    const row = rowOf(cloud, account, params.id, Number(query.get("revision")));
    cloud.state.officeLayouts = cloud.state.officeLayouts.filter((one) => one !== row);
    if (cloud.state.activeOfficeLayouts[account.id] === row.id) delete cloud.state.activeOfficeLayouts[account.id];
    return {};
  }),
]);
