import { expect, test } from "vitest";
import type { Region } from "#shared/regions.ts";
import { connectorsOfChat } from "#src/services/connectors/policies/agent-rows.ts";
import type { AgentConnectorPolicy } from "#src/services/connectors/policies/rows.ts";
import type { ConnectorProvider } from "#src/services/connectors/records.ts";
import type { ChatConnectorOverride } from "#src/services/local-server/index.ts";
import { readLocalSkills } from "#src/stores/workspace/agent-skills.ts";
import { selectConnectorQuickEntryItems } from "./connector-quick-entry.ts";
import { communitySkillsForAgent, type ConnectorPolicy, skillsOfChat } from "./visible-skills.ts";

const own = { state: "profile_local", profile_ref: "main", enabled_profile_refs: ["main"] };
const store = { state: "trevant_managed", sidecar: { hub_skill_id: "trips" } };
const ids = (rows: object[], ...selection: [ChatConnectorOverride[]?, ConnectorPolicy[]?, boolean?, string[]?]) =>
  communitySkillsForAgent(readLocalSkills(rows), "main", ...selection).map((skill) => skill.local_skill_id);

test("a skill is offered once, as the agent has it", () => {
  const others = { ...store, local_skill_id: "theirs", profile_ref: "cook", enabled_profile_refs: ["cook", "main"] };
  const mine = { ...store, local_skill_id: "mine", profile_ref: "main", enabled_profile_refs: ["main"] };
  expect(ids([others, { ...own, local_skill_id: "a" }, mine])).toEqual(["mine", "a"]);
  expect(ids([others, { ...mine, enabled_profile_refs: [] }])).toEqual([]);
  expect(ids([others])).toEqual(["theirs"]);
  const named = { ...own, name: "Same" };
  expect(ids([{ ...named, local_skill_id: "1" }, { ...named, local_skill_id: "2" }, named])).toEqual(["1", "2"]);
  expect(
    ids([
      { ...own, local_skill_id: "gone", missing: true },
      { ...own, state: "orvell_pending" },
    ]),
  ).toEqual([]);
});

const app = (target_id: string) => ({ target_kind: "app", target_id });
const api = { target_kind: "custom_api", target_id: "7" };
const mail: ConnectorPolicy = { provider_id: "mail", enabled: true };
const calendar: ConnectorPolicy = { provider_id: "calendar", enabled: false };
const custom: ConnectorPolicy = { provider_id: "custom_api:7", ...api, enabled: true };
const off: ChatConnectorOverride = { provider: "mail", enabled: false };

test.each<[string, string, object[], Parameters<typeof ids>[1], ConnectorPolicy[] | undefined, boolean, boolean]>([
  ["without a rule, while nothing is known", "any", [], [], undefined, false, true],
  ["while nothing is known", "any", [app("mail")], [], undefined, false, false],
  ["one of two", "any", [app("mail"), app("calendar")], [], [mail, calendar], false, true],
  ["all of two", "all_enabled", [app("mail"), app("calendar")], [], [mail, calendar], false, false],
  ["switched off in the chat", "any", [app("mail")], [off], [mail], false, false],
  ["any app", "any", [app("*")], [], [calendar, mail], false, true],
  ["any app, the only one switched off", "any", [app("*")], [off], [mail], false, false],
  ["not chosen", "any", [api], [], [custom], true, false],
  ["chosen", "any", [api], [{ provider: "x", ...api, target_kind: "custom_api", enabled: true }], [custom], true, true],
  ["on the device itself", "any", [app("mail")], [], [mail], true, true],
])("a skill that needs connectors: %s", (_, mode, targets, overrides, policies, isExplicit, isOffered) => {
  const skill = { ...own, local_skill_id: "a", connector_visibility: { mode, targets } };
  expect(ids([skill], overrides, policies, isExplicit, ["mail"])).toEqual(isOffered ? ["a"] : []);
});

test("a chosen connector doesn't take away the skills of notes on the device; a forbidden one brings none", () => {
  const provider = (id: string, auth_type: string) =>
    ({
      id,
      name: id,
      auth_type,
      status: "active",
      capabilities: [],
      connections: [{ id, status: "active" }],
    }) as object;
  const may = (provider_id: string, enabled: boolean) => ({ provider_id, enabled }) as AgentConnectorPolicy;
  const connectors = connectorsOfChat(
    {
      providers: [provider("notes", "device_local"), provider("mail", "oauth")] as ConnectorProvider[],
      customConnections: [],
      publications: [],
      policies: [may("notes", true), may("mail", false)],
      policy: { data: [] },
    },
    undefined,
  );
  const skills = readLocalSkills(
    ["notes", "mail"].map((id) => ({
      ...own,
      local_skill_id: id,
      connector_visibility: { mode: "any", targets: [app(id)] },
    })),
  );
  const offered = skillsOfChat(skills, "main", connectors, [{ provider: "mail", enabled: true }]);
  expect(offered.map(({ local_skill_id }) => local_skill_id)).toEqual(["notes"]);
});

test("the chat lists few connectors: the one asked for, the usual ones, and those of the user", () => {
  const item = (id: string, more: object = {}, enabled = false) => ({
    id,
    providerId: id,
    name: id,
    targetKind: "app" as const,
    provider: { connections: [] },
    enabled,
    ...more,
  });
  const connected = (status: string) => ({ provider: { connections: [{ id: "1", status }] } });
  const items = [
    item("tasks", connected("expired")),
    item("old", connected("revoked")),
    item("own-api", { targetKind: "custom_api" }, true),
    item("GitHub"),
    item("mail-1", { name: "Google Mail" }),
    item("feishu"),
    item("rare"),
  ];
  const names = (region: Region, focus?: string) =>
    selectConnectorQuickEntryItems(items, region, focus).map(({ id }) => id);
  expect(names("Global", "Rare")).toEqual(["rare", "mail-1", "GitHub", "tasks", "own-api"]);
  expect(names("CN", "own-api")).toEqual(["feishu", "tasks", "own-api"]);
});
