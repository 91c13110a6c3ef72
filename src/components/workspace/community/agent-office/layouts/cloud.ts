import { isRecord } from "#shared/readers.ts";
import { isApiError, request, type RequestOptions } from "#src/services/account/index.ts";
import {
  isLayoutIdentifier,
  isOfficeLayout,
  type AgentOfficeLayout,
  type TownLayoutCloudPayload,
} from "../application/layout-wire.ts";
import { StrangeAnswer, type OfficeCloud } from "./exchange.ts";
import { namedOnly, withSource } from "./shelf.ts";

const PATH = "/agent/v1/api/office/layouts";
const pathOf = (id: string) => `${PATH}/${encodeURIComponent(id)}`;

export interface OfficeLayoutList {
  layouts: AgentOfficeLayout[];
  /** The ids of those whose content nobody here can read. They take up a place all the same. */
  unreadable?: readonly string[];
  activeId: string | undefined;
}
export interface OfficeLayoutContent {
  name: string;
  payload: TownLayoutCloudPayload;
  sourceId?: string | undefined;
}
/** Why the cloud refused. Undefined for everything that another try may cure. */
export type OfficeLayoutRefusal = "limit" | "stale" | "gone" | "fixed" | undefined;
const refusals: Record<string, OfficeLayoutRefusal> = {
  OLY0003: "limit",
  OLY0005: "stale",
  OLY0001: "gone",
  OLY0002: "fixed",
};
const refusalOf = (error: unknown): OfficeLayoutRefusal =>
  isApiError(error) ? refusals[String(error.code)] : undefined;

/** An office that can't be reached must never end the whole sign-in. */
const ask = async (path: string, options: RequestOptions = {}): Promise<unknown> =>
  (await request(path, { ...options, authToken: "agent", markSessionExpiredOn401: false })).data;

async function askForLayout(path: string, options: RequestOptions, sourceId?: string): Promise<AgentOfficeLayout> {
  const data = await ask(path, options);
  const layout = isRecord(data) ? data["layout"] : undefined;
  if (!isOfficeLayout(layout)) throw new StrangeAnswer("The cloud's answer is no office layout");
  return withSource(layout, sourceId);
}

/** One record that can't be read costs only itself. */
async function listAgentOfficeLayouts(): Promise<OfficeLayoutList> {
  const data = await ask(PATH);
  const { layouts, active_layout_id: activeId, can_edit_default: canEditDefault } = isRecord(data) ? data : {};
  if (!Array.isArray(layouts)) throw new Error("The cloud's answer is no list of office layouts");
  const unread = layouts.flatMap((row: unknown) => {
    if (isOfficeLayout(row) || !isRecord(row) || row["is_system"] === true) return [];
    return isLayoutIdentifier(row["id"]) ? [namedOnly(row, row["id"])] : [];
  });
  if (unread.length) console.warn("[agent-office] some layouts can't be read");
  return {
    layouts: [
      ...layouts
        .filter(isOfficeLayout)
        .map((one) => (one.is_system ? { ...one, editable: one.is_default && canEditDefault === true } : one)),
      ...unread,
    ],
    unreadable: unread.map(({ id }) => id),
    activeId: typeof activeId === "string" ? activeId : undefined,
  };
}
const createAgentOfficeLayout = ({ name, payload, sourceId }: OfficeLayoutContent): Promise<AgentOfficeLayout> =>
  askForLayout(
    PATH,
    { method: "POST", body: { name, payload, ...(sourceId && { source_layout_id: sourceId }) } },
    sourceId,
  );
const updateAgentOfficeLayout = (
  id: string,
  revision: number,
  { name, payload, sourceId }: OfficeLayoutContent,
): Promise<AgentOfficeLayout> =>
  askForLayout(pathOf(id), { method: "PATCH", body: { revision, name, payload } }, sourceId);
const setActiveAgentOfficeLayout = (id: string): Promise<unknown> =>
  ask(`${PATH}/active`, { method: "PUT", body: { layout_id: id } });
const deleteAgentOfficeLayout = (id: string, revision: number): Promise<unknown> =>
  ask(`${pathOf(id)}?revision=${revision}`, { method: "DELETE" });

/** The account's cloud. */
export const officeCloud: OfficeCloud = {
  list: listAgentOfficeLayouts,
  create: createAgentOfficeLayout,
  update: updateAgentOfficeLayout,
  activate: setActiveAgentOfficeLayout,
  remove: deleteAgentOfficeLayout,
  refusalOf,
};
