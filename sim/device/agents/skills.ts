import { list, text } from "#shared/readers.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import { type Device, keptFor } from "../device.ts";
import { type Skill, SKILLS } from "./skill-seeds.ts";

/** By skill, the agents that use it. */
const remembered = new WeakMap<Device, Record<string, unknown>>();

const known = new WeakSet<Device>();
/** What the agents of a device have learnt. */
export const skillsOf = keptFor((device): Skill[] => {
  known.add(device);
  const before = remembered.get(device) ?? {};
  return inLanguageOf(device, SKILLS).map((skill) => {
    const enabled_profile_refs = list(text())(before[skill.local_skill_id]) ?? [...skill.enabled_profile_refs];
    return { ...skill, enabled_profile_refs };
  });
});

export const enabledSkills = (device: Device): Record<string, unknown> =>
  known.has(device)
    ? Object.fromEntries(skillsOf(device).map((skill) => [skill.local_skill_id, skill.enabled_profile_refs]))
    : (remembered.get(device) ?? {});

export const recallSkills = (device: Device, memory: Record<string, unknown>): void =>
  void remembered.set(device, memory);

/** What lies in the folder of a skill. */
export function skillFile({ display_name, description, name }: Skill, path: string): string | undefined {
  const files: Record<string, string> = {
    "SKILL.md": `---\nname: ${name}\ndescription: ${description}\n---\n\n# ${display_name}\n\n${description}.\n\n1. Look at what is there.\n2. Say what you found, the most important first.\n3. Ask before you change anything.\n`,
    "references/words.md": "Plain words, short sentences.\n",
    "references/二零二七.md": "新的一年，从一张清单开始。\n",
    "scripts/run.py": 'import sys\n\n\ndef main():\n    print("looked at", len(sys.argv) - 1, "files")\n\n\nmain()\n',
    "scripts/empty.py": "",
  };
  return files[path];
}

export const SKILL_TREE = [
  { name: "SKILL.md", type: "file", size: 420 },
  {
    name: "references",
    type: "directory",
    children: [
      { name: "words.md", type: "file", size: 31 },
      { name: "二零二七.md", type: "file", size: 43 },
      { name: "plan.png", type: "file", size: 48_120 },
    ],
  },
  {
    name: "scripts",
    type: "directory",
    children: [
      { name: "run.py", type: "file", size: 102 },
      { name: "empty.py", type: "file", size: 0 },
    ],
  },
];
