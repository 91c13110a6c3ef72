import type { ChatSession } from "../chat/state.ts";
import type { Device } from "../device.ts";
import type { Step } from "../scenario/steps.ts";
import { chosenSkill } from "./chosen-skills.ts";
import { attachedSkill, fileListSkill, fileSkill, folderSkill, mentionedSkill, noFileSkill } from "./files.ts";
import { foreignSkill, helpSkill, stateSkill, thingsSkill, trustSkill, unitSkill } from "./help.ts";
import { appWish, backupSkill, homeSkills } from "./home.ts";
import { meetingSkill, saidSkill } from "./meetings.ts";
import type { Skill } from "./parts.ts";
import { photoSkill, travelSkill } from "./photos.ts";
import { proposalSkill, REMINDER } from "./proposals.ts";
import { isChineseText, type Question, wordsOf } from "./question.ts";
import { measuredSkill, resultSkill, scheduleSkill } from "./schedules.ts";
import { introduction, limits, orders, smallTalk } from "./talk.ts";
import { cameraSkill, labelSkill } from "./things.ts";

/** Who is asked first: whatever names its subject surely. Files may be about anything. */
const SKILLS: readonly Skill[] = [
  chosenSkill,
  smallTalk,
  helpSkill,
  introduction,
  foreignSkill,
  unitSkill,
  trustSkill,
  proposalSkill,
  appWish,
  attachedSkill,
  orders,
  labelSkill,
  thingsSkill,
  stateSkill,
  backupSkill,
  folderSkill,
  photoSkill,
  travelSkill,
  meetingSkill,
  cameraSkill,
  scheduleSkill,
  measuredSkill,
  ...homeSkills,
  resultSkill,
  fileListSkill,
  fileSkill,
  saidSkill,
  mentionedSkill,
  noFileSkill,
];

type Asked = { text: string; attached?: string[]; agentId: string; session?: ChatSession };

const questionOf = (device: Device, { text, attached = [], ...who }: Asked): Question => ({
  ...who,
  text,
  attached,
  asked: text.toLowerCase(),
  isChinese: isChineseText(text),
  words: wordsOf(text),
  device,
  now: device.world.now(),
});

/** What an agent answers without a language model: it looks into what the home has, and says so when that is nothing. */
export async function answerTo(device: Device, asked: Asked): Promise<Step[]> {
  const question = questionOf(device, asked);
  for (const skill of SKILLS) {
    const steps = await skill(question);
    if (steps) return steps;
  }
  return limits(question);
}

/** The same for a task that an agent does by itself at its time. */
export async function workOn(device: Device, agentId: string, prompt: string): Promise<Step[]> {
  if (REMINDER.test(prompt)) return [{ say: prompt.replace(REMINDER, "") }];
  const question = questionOf(device, { text: prompt, agentId });
  for (const skill of SKILLS) {
    const steps = [proposalSkill, smallTalk, orders].includes(skill) ? undefined : await skill(question);
    if (steps) return steps;
  }
  return limits(question).slice(0, 1);
}
