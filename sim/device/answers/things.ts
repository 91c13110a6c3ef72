import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { HARDWARE_ENROLLMENT_INTENT_FENCE } from "#shared/chat-wire.ts";
import { scenes } from "../files/drawn/scenes.ts";
import { type Camera, thingsOf } from "../hardware/things.ts";
import { watchingOf } from "../hardware/watching.ts";
import type { Step } from "../scenario/steps.ts";
import { formatInZone } from "../schedules/zone-text.ts";
import { timezoneOf } from "../timezone.ts";
import { filesFound, looked, type Skill } from "./parts.ts";
import { isNamed, listed, momentOf, type Question, say } from "./question.ts";

const CAMERA =
  /\b(?:cameras?|doorbell|(?:at|outside) the (?:front )?door|front door|who (?:is|was) (?:there|outside|at)|(?:any|some)body (?:there|outside)|intruders?)\b|摄像头|监控|门口|有人来/;
const SECRET = /\b(?:passwords?|access codes?|api keys?|log-?ins?)\b|密码|访问码/;
const THING = /\b(?:cameras?|printers?|servers?)\b|摄像头|打印机|服务器/;

const enrollment = `\n\n\`\`\`${HARDWARE_ENROLLMENT_INTENT_FENCE}\n${JSON.stringify({ schema_version: "1", kind: "hardware", discovery_requested: true, requested_types: ["camera"] })}\n\`\`\``;

const inWords = ({ isChinese }: Question, secrets: string): string =>
  isChinese
    ? secrets.replace("password: ", "密码 ").replace("access code: ", "访问码 ").replace("API key: ", "API 密钥 ")
    : secrets;

/** What stands on the labels of things, which is where their owner would look. */
export const labelSkill: Skill = (question: Question): Step[] | undefined => {
  const { asked, device } = question;
  if (!SECRET.test(asked)) return undefined;
  const all = thingsOf(device).labels();
  const named = all.filter(({ name }) => isNamed(question, name));
  if (!THING.test(asked) && !named.length) return undefined;
  const kinds = { camera: /camera|摄像头/, printer: /printer|打印机/, server: /server|服务器/ };
  const ofKind = all.filter(({ kind }) => kinds[kind].test(asked));
  const both = named.filter((one) => !ofKind.length || ofKind.includes(one));
  const shown = both.length ? both : ofKind.length ? ofKind : named;
  const rows = shown.map(
    ({ name, address, secrets }) =>
      `- **${name}** (${address}): ${inWords(question, secrets) || say(question, "no password", "没有密码")}`,
  );
  return [{ say: `${say(question, "The labels say:", "标签上写着：")}\n\n${rows.join("\n")}` }];
};

/** Keeps what a camera sees now as a picture, as far as the device has a place for it. */
async function picture({ device, now }: Question, camera: Camera): Promise<Step[]> {
  const scene = thingsOf(device).sceneOf(camera.host);
  const seen = scenes().pictures.find(({ name }) => name === scene);
  const path = `/data/user/Cameras/${camera.name} ${formatInZone(now, timezoneOf(device)).replaceAll(":", "-")}.jpg`;
  const real = device.files.realPath(path);
  if (!seen || real === undefined) return [];
  await mkdir(dirname(real), { recursive: true });
  await writeFile(real, seen.whole);
  const entry = await device.files.update(path);
  return entry ? [filesFound([entry])] : [];
}

/** Cameras that are there, what they noticed, and what they see, where the agent may look. */
export const cameraSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { asked, device, session, agentId } = question;
  const things = thingsOf(device);
  const all = [...things.cameras.values()];
  const named = all.filter(({ name }) => isNamed(question, name));
  if (!CAMERA.test(asked)) return undefined;
  // A watch's own task: there is nobody to answer.
  const watched = watchingOf(device).policies.get(/policy(?:_id:)? (policy-\d+)/.exec(asked)?.[1] ?? "");
  if (watched)
    return [
      looked(
        "camera_look",
        { camera: things.cameras.get(watched.camera_id)?.name },
        say(question, "nothing new", "没有动静"),
      ),
      { say: say(question, "Nothing new.", "没有新的动静。") },
    ];
  const on = all.filter(({ enabled, host }) => enabled && !things.away.has(host));
  if (!on.length)
    return [
      {
        say: say(
          question,
          `No camera is turned on here. Which one should I use?${enrollment}`,
          `目前没有启用的摄像头。要用哪一个？${enrollment}`,
        ),
      },
    ];
  const chosen = (session?.chosen.overrides ?? []).findLast(
    (one) =>
      (one as { target_kind?: string; enabled?: boolean }).target_kind === "hardware_camera" &&
      (one as { enabled?: boolean }).enabled === true,
  ) as { target_id?: string } | undefined;
  // The chat was given the camera, and its agent may look at all.
  const mayLook =
    on.some(({ camera_id }) => camera_id === chosen?.target_id) &&
    (things.access.get(`camera ${agentId}`) ?? "off") !== "off";
  const given = on.find(({ camera_id }) => camera_id === chosen?.target_id);
  const camera = (mayLook ? given : named.find((one) => on.includes(one))) ?? on[0]!;
  const events = watchingOf(device).events.filter(({ camera_id }) => camera_id === camera.camera_id);
  const last = events[0];
  const noticed = last
    ? say(
        question,
        `The last thing that it noticed: ${String(last["summary"])}, ${momentOf(question, String(last["occurred_at"]))}.`,
        `最近一次动静：${String(last["summary"])}，${momentOf(question, String(last["occurred_at"]))}。`,
      )
    : say(question, "It has noticed nothing so far.", "到目前为止没有发现动静。");
  if (!mayLook) {
    const which = listed(
      question,
      on.map(({ name }) => name),
    );
    return [
      {
        say: say(
          question,
          `${on.length === 1 ? "One camera is" : `${on.length} cameras are`} turned on: ${which}. I may not look through ${on.length === 1 ? "it" : "them"} yet. ${noticed} Which one may I use?${enrollment}`,
          `已启用的摄像头：${which}。我还没有查看的权限。${noticed}可以让我用哪一个？${enrollment}`,
        ),
      },
    ];
  }
  return [
    looked("camera_look", { camera: camera.name }, say(question, "one picture", "一张画面")),
    ...(await picture(question, camera)),
    {
      say: say(
        question,
        `This is what **${camera.name}** sees now. ${noticed}`,
        `这是**${camera.name}**现在的画面。${noticed}`,
      ),
    },
  ];
};
