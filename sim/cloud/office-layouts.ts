import { randomUUID } from "node:crypto";
import { count, filledText, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../http/routes.ts";
import { answersInOtherForms } from "../other-forms.ts";
import type { Cloud } from "./cloud.ts";
import { cloudApiEnvelope, Refusal } from "./envelopes.ts";
import { bearerOfAnyFamily, family } from "./families.ts";
import type { Account, OfficeLayoutRow, OfficeSystemRow } from "./state.ts";

const MOST = 12;
const PATH = "/agent/v1/api/office/layouts";
const noContent = { schema_version: 1, objects: [], rugs: [], lights: [] };
const sofa = { id: "sofa", definition_id: "catalog:sofa-three-seat", position: { x: 4, y: 0, z: 2 }, rotation_y: 0 };
export const systemOffice = (
  own: Partial<OfficeSystemRow> & Pick<OfficeSystemRow, "id" | "name">,
): OfficeSystemRow => ({
  is_default: false,
  is_system: true,
  deletable: false,
  editable: false,
  schema_version: 1,
  payload: noContent,
  revision: 1,
  created_at: "2026-01-01T00:00:00.000Z",
  updated_at: "2026-01-01T00:00:00.000Z",
  ...own,
});
/** Everybody has these. Some clouds leave it to the client how they are furnished, others have offices of their own. */
const systemOffices = answersInOtherForms()
  ? [
      systemOffice({ id: "of-1", name: "Harbour", is_default: true, payload: { ...noContent, objects: [sofa] } }),
      systemOffice({ id: "of-2", name: "Loft", payload: { ...noContent, objects: [sofa] } }),
    ]
  : [
      systemOffice({ id: "town-default-v1", name: "Tolv office", is_default: true }),
      systemOffice({ id: "town-default-v2", name: "Tolv studio" }),
    ];
const systemOf = ({ state }: Cloud): OfficeSystemRow[] =>
  state.systemOffices.length ? state.systemOffices : systemOffices;

const shown = ({ owner: _owner, ...row }: OfficeLayoutRow) => ({
  ...row,
  is_system: false,
  is_default: false,
  deletable: true,
  editable: true,
  schema_version: 1,
});
const rowsOf = ({ state }: Cloud, account: Account) => state.officeLayouts.filter(({ owner }) => owner === account.id);
function rowOf(cloud: Cloud, account: Account, id: string, revision: number): OfficeLayoutRow | OfficeSystemRow {
  const system = systemOf(cloud).find((one) => one.id === id);
  if (system && !system.editable) throw new Refusal("forbidden", "OLY0002");
  const row = system ?? rowsOf(cloud, account).find((one) => one.id === id);
  if (!row) throw new Refusal("not_found", "OLY0001");
  if (row.revision !== revision) throw new Refusal("conflict", "OLY0005");
  return row;
}
const now = (cloud: Cloud) => new Date(cloud.now() * 1000).toISOString();

/** How accounts have furnished the office of their agents. */
export const officeLayouts = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", PATH, noBody, (_asked, { cloud, account }) => ({
    layouts: [...systemOf(cloud), ...rowsOf(cloud, account).map(shown)],
    can_edit_default: systemOf(cloud).some((one) => one.is_default && one.editable),
    active_layout_id:
      cloud.state.activeOfficeLayouts[account.id] ?? systemOf(cloud).find((one) => one.is_default)?.id ?? "",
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
    const own = [...systemOf(cloud), ...rowsOf(cloud, account)];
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
      return { layout: "owner" in row ? shown(row) : row };
    },
  ),
  route("DELETE", `${PATH}/:id`, noBody, ({ params, query }, { cloud, account }) => {
    const row = rowOf(cloud, account, params.id, Number(query.get("revision")));
    if (!("owner" in row)) throw new Refusal("forbidden", "OLY0002");
    cloud.state.officeLayouts = cloud.state.officeLayouts.filter((one) => one !== row);
    if (cloud.state.activeOfficeLayouts[account.id] === row.id) delete cloud.state.activeOfficeLayouts[account.id];
    return {};
  }),
]);
