import { list, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Skill } from "../agents/skill-seeds.ts";
import { SKILL_TREE, skillFile, skillsOf } from "../agents/skills.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";

const profiles = record({ profile_refs: list(text(256)) });
const skillOf = (device: Device, id: string) => skillsOf(device).find((skill) => skill.local_skill_id === id);
const noSkill = notFound("no such skill");

/** The device lists a skill once for each agent that has it. */
const copiesOf = ({ profiles, ...skill }: Skill) =>
  (profiles.length ? profiles : [skill.profile_ref]).map((profile_ref) => ({ ...skill, profile_ref }));

export const skillEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/skills", noBody, (_, device) => ok({ items: skillsOf(device).flatMap(copiesOf) })),
  ...(["enable", "disable"] as const).map((how) =>
    endpoint("POST", `/api/v1/skills/:id/${how}`, profiles, ({ params, body }, device) => {
      const skill = skillOf(device, params.id);
      if (!skill) return noSkill;
      if (skill.missing || !["trevant_managed", "profile_local"].includes(skill.state))
        return refusal(409, "this skill can't be switched", { type: "conflict" });
      const others = skill.enabled_profile_refs.filter((ref) => !body.profile_refs.includes(ref));
      skill.enabled_profile_refs = how === "enable" ? [...others, ...body.profile_refs] : others;
      device.onChange();
      return ok();
    }),
  ),
  endpoint("GET", "/api/v1/skills/:id/files", noBody, ({ params }, device) =>
    skillOf(device, params.id) ? ok({ files: SKILL_TREE }) : noSkill,
  ),
  endpoint("GET", "/api/v1/skills/:id/file", noBody, ({ params, query }, device) => {
    const skill = skillOf(device, params.id);
    const content = skill && skillFile(skill, query.get("path") ?? "");
    if (content === undefined) return notFound("no such file");
    return ok({ content: Buffer.from(content).toString("base64"), encoding: "base64" });
  }),
];
