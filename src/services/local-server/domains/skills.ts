import { list, openRecord, optional, or, text } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { cloudAuthorization } from "../auth/cloud-forward-token.ts";
import { call, type CallLimits, domain, path, run } from "../device-call.ts";
import type { Dispatch } from "../request-path.ts";

export const SKILL_INVENTORY_TIMEOUT_MS = 15_000;

const open = openRecord({});
const inventory = openRecord({ items: or(list(open), []) });
const skillFile = openRecord({ content: or(text(16_000_000), ""), encoding: optional(text(32)) });
const words = or(list(text(256)), []);
const storeCapabilities = openRecord({ arch: optional(text(64)), features: words, methods: words });

type SkillProfiles = Record<string, unknown>;
const skillPath = (skillId: string) => path`/api/v1/skills/${skillId}`;

const calls = domain({
  getLocalSkillsInventory: ({ timeoutMs = SKILL_INVENTORY_TIMEOUT_MS, signal }: CallLimits = {}) =>
    call("GET", "/api/v1/skills", { timeoutMs, signal, reads: inventory }),
  getLocalSkill: (skillId: string) => call("GET", skillPath(skillId), { reads: open }),
  getLocalSkillFiles: (skillId: string) => call("GET", `${skillPath(skillId)}/files`, { reads: open }),
  getLocalSkillFileContent: (skillId: string, file: string) =>
    call("GET", skillPath(skillId) + path`/file?path=${file}`, { reads: skillFile }),
  enableLocalSkill: (skillId: string, profiles: SkillProfiles = {}) =>
    call("POST", `${skillPath(skillId)}/enable`, { body: profiles, reads: or(open, {}) }),
  disableLocalSkill: (skillId: string, profiles: SkillProfiles = {}) =>
    call("POST", `${skillPath(skillId)}/disable`, { body: profiles, reads: or(open, {}) }),
  getStoreRuntimeCapabilities: () =>
    call("GET", "/api/v1/store/capabilities", { timeoutMs: 5000, reads: storeCapabilities }),
});

/** Skills that are installed on the device, and orders to its store. */
export const createSkillsDomain = (core: LocalServerCore) => ({
  ...calls(core),
  /** The device calls the cloud in the user's name for this. */
  runStoreDispatch: async (request: Record<string, unknown>, dispatch: Dispatch = {}) => {
    await core.ensureAuth();
    const headers = cloudAuthorization(await core.getCloudForwardAuthToken());
    const order = { ...dispatch, body: request, headers, timeoutMs: 180_000, reads: or(open, {}) };
    return run(core, call("POST", "/api/v1/store/dispatch", order));
  },
});
