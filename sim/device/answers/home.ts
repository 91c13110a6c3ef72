import { agentHomesOf, type Section } from "../agents/agent-homes.ts";
import { skillsOf } from "../agents/skills.ts";
import { appsOf } from "../apps/apps.ts";
import { creation } from "../apps/maker.ts";
import { indexed, newest } from "../endpoints/file-index.ts";
import { snapshotsOf } from "../files/snapshots.ts";
import { meetingsOf } from "../meetings/meeting-store.ts";
import { schedulesOf } from "../schedules/store.ts";
import { accountsOnDevice } from "../endpoints/account-usage.ts";
import { storageOf } from "../figures.ts";
import { firmwareOf } from "../firmware/service.ts";
import { kindOf } from "../messengers/kinds.ts";
import { messengersOf } from "../messengers/store.ts";
import { refusalOf } from "../scenario/connectors.ts";
import type { Step } from "../scenario/steps.ts";
import { timezoneOf } from "../timezone.ts";
import { looked, type Skill } from "./parts.ts";
import { hasWord, listed, localeOf, momentOf, numberOf, type Question, say, shareOf, tellsWhen } from "./question.ts";
import { spanOf } from "./spans.ts";

const APPS = /\bapps?\b|应用/;

/** The apps of the device, and how they are. */
const apps: Skill = (question: Question): Step[] | undefined => {
  const { asked, device, words } = question;
  const all = appsOf(device).list.filter(({ state }) => state !== "recycled");
  const about = words.filter((word) => !/^(?:apps?|应用|run|running|work|working|installed?)$/.test(word));
  const named = all.filter(
    ({ name, display_name }) =>
      (about.length > 0 && shareOf(about, `${name} ${display_name}`) >= 0.6) ||
      (question.isChinese && asked.includes(display_name.toLowerCase())),
  );
  if (!APPS.test(asked)) return undefined;
  const states: Record<string, string> = question.isChinese
    ? {
        running: "正在运行",
        parked: "休眠中",
        stopped: "已停止",
        crashed: "已崩溃",
        broken: "无法启动",
        generating: "正在制作",
      }
    : {
        running: "runs",
        parked: "sleeps until it is opened",
        stopped: "is stopped",
        crashed: "has crashed",
        broken: "can’t start",
        generating: "is being made",
      };
  const look = looked("list_apps", {}, say(question, `${all.length} apps`, `${all.length} 个应用`));
  if (named.length) {
    const rows = named.map(({ display_name, description, effective_state }) =>
      say(
        question,
        `**${display_name}** ${states[effective_state] ?? effective_state}.${description && ` ${description}.`}`,
        `**${display_name}**${states[effective_state] ?? effective_state}。${description && `${description}。`}`,
      ),
    );
    return [
      look,
      { say: `${rows.join("\n\n")}\n\n${say(question, "You find it under “Apps”.", "在“应用”里可以打开。")}` },
    ];
  }
  const troubled = all.filter(({ effective_state }) => ["crashed", "broken"].includes(effective_state));
  const trouble = troubled.length
    ? say(
        question,
        ` ${listed(
          question,
          troubled.map((app) => app.display_name),
        )} can’t run at the moment.`,
        `其中${listed(
          question,
          troubled.map((app) => app.display_name),
        )}目前无法运行。`,
      )
    : "";
  if (!all.length)
    return [
      look,
      {
        say: say(
          question,
          "There are no apps on this device yet. Under “Apps” you can wish for one.",
          "这台设备上还没有应用。可以在“应用”里让智能体做一个。",
        ),
      },
    ];
  return [
    look,
    {
      say: say(
        question,
        `There are ${all.length} apps: ${listed(
          question,
          all.map((app) => app.display_name),
        )}.${trouble}`,
        `一共有 ${all.length} 个应用：${listed(
          question,
          all.map((app) => app.display_name),
        )}。${trouble}`,
      ),
    },
  ];
};

const SPACE = /\b(?:storage|space|full|gigabytes?|memory left)\b|空间|存储|容量|硬盘/;
const VERSION = /\b(?:firmware|software version|which version|updates?|up to date)\b|固件|版本|更新|升级/;

/** The device itself. */
const deviceFacts: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { asked, device } = question;
  if (/how many (?:files|documents)|多少个?(?:文件|文档)/.test(asked)) {
    const count = numberOf(question, (await indexed(device, {})).length);
    return [
      looked("count_files", {}, say(question, `${count} files`, `${count} 个文件`)),
      {
        say: say(
          question,
          `There are ${count} files on **${device.name}**, photos among them.`,
          `**${device.name}**上有 ${count} 个文件，包括照片。`,
        ),
      },
    ];
  }
  if (SPACE.test(asked) && /\bhow\b|\bis\b|\bleft\b|多少|还有|剩|满/.test(asked)) {
    const { used_bytes: used, total_bytes: total } = await storageOf(device);
    const free = numberOf(question, Math.round((total - used) / 1e9));
    const share = numberOf(question, Math.round((used / total) * 100));
    return [
      looked("device_storage", {}, say(question, `${free} GB free`, `剩余 ${free} GB`)),
      {
        say: say(
          question,
          `**${device.name}** has ${free} GB left; ${share} % of its disk is used.`,
          `**${device.name}**还剩 ${free} GB，已使用 ${share}%。`,
        ),
      },
    ];
  }
  if (
    VERSION.test(asked) &&
    /device|you|software|firmware|home|system|^(?:is|are) there|^any|设备|系统|固件|你|有新|有更新/.test(asked)
  ) {
    const { version } = firmwareOf(device);
    return [
      {
        say: say(
          question,
          `**${device.name}** runs version ${version}. You can check for a newer one under Settings, Devices.`,
          `**${device.name}**的系统版本是 ${version}。是否有新版本，可以在“设置”的“设备”里查看。`,
        ),
      },
    ];
  }
  return undefined;
};

const MESSENGERS =
  /\b(?:messengers?|telegram|whatsapp|slack|discord|wechat|wecom|feishu|lark|dingtalk|message you|text you|reach you)\b|微信|飞书|钉钉|企业微信|手机.*(?:消息|联系)/;
const ACCOUNTS =
  /\b(?:connected|connections?|accounts?|services?|notion|dropbox|todoist|github|gmail|google|outlook|calendar|appointments?|e-?mails?|mails?)\b|连接|账号|邮件|邮箱|日历|预约|约会/;

const CHINESE_NAMES: Record<string, string> = { wecom: "企业微信", feishu: "飞书", dingtalk: "钉钉", wechat: "微信" };

/** "google-calendar" as people write it. */
const nameOf = (service: string) =>
  service.replaceAll(/[-_]/g, " ").replaceAll(/\b[a-z]/g, (letter) => letter.toUpperCase());

/** Names the switch that is in the way. */
function inWords(question: Question, id: string, at: NonNullable<ReturnType<typeof refusalOf>>["at"]): string {
  const { name } = question.device;
  const service = nameOf(id);
  const words = {
    signIn: say(question, `${service} needs a new sign-in. `, `${service} 需要重新登录。`),
    device: say(question, `${service} is off for agents on ${name}. `, `${service} 对 ${name} 上的智能体已关闭。`),
    account: say(question, `I don’t know which ${service} account to use. `, `我不知道该使用哪个 ${service} 账号。`),
    agent: say(question, `${service} is off for me. `, `${service} 对我已关闭。`),
    chat: say(question, `${service} is off in this chat. `, `${service} 在此对话中已关闭。`),
  };
  return words[at];
}

/** Where the agents can be reached, and which services of the owner they may use. */
const connections: Skill = (question: Question): Step[] | undefined => {
  const { asked, device } = question;
  if (MESSENGERS.test(asked)) {
    const all = messengersOf(device).channels.filter(({ created_via_chat: isOfChat }) => !isOfChat);
    const named = all.filter(
      ({ kind, domain }) => hasWord(asked, typeof domain === "string" ? domain : kind) || hasWord(asked, kind),
    );
    const states: Record<string, string> = question.isChinese
      ? { online: "已连接", offline: "已关闭", error: "需要重新登录", connecting: "正在连接", configured: "已设置" }
      : {
          online: "connected",
          offline: "turned off",
          error: "needs a new sign-in",
          connecting: "connecting",
          configured: "set up",
        };
    const shown = named.length ? named : all;
    const where = say(
      question,
      "Settings, Messengers, is where they are connected.",
      "在“设置”的“聊天软件”里可以连接。",
    );
    if (!shown.length) return [{ say: say(question, `None is connected yet. ${where}`, `目前没有连接。${where}`) }];
    const rows = shown.map(
      ({ kind, name, status }) =>
        `- **${(question.isChinese && CHINESE_NAMES[kind]) || kindOf(kind).name}** (${name}): ${states[status] ?? status}`,
    );
    return [{ say: `${rows.join("\n")}\n\n${where}` }];
  }
  if (!ACCOUNTS.test(asked)) return undefined;
  const { agentId, session } = question;
  const known = [...new Set(accountsOnDevice(device).map(({ provider_id }) => provider_id))];
  const refusals = new Map(known.map((service) => [service, refusalOf(device, service, { agentId, session })]));
  const services = known.filter((service) => !refusals.get(service));
  const isMail = /mail|邮/.test(asked);
  const isCalendar = /calendar|appointment|日历|预约|约会/.test(asked);
  const missing = isMail ? ["gmail", "outlook"] : isCalendar ? ["google-calendar", "google_calendar"] : [];
  const wish = isMail
    ? say(question, "read mail", "读取邮件")
    : isCalendar
      ? say(question, "see your calendar", "查看日历")
      : "";
  const why = missing.flatMap((service) => {
    const refused = refusals.get(service);
    return refused ? inWords(question, service, refused.at) : [];
  });
  const list = services.length
    ? say(
        question,
        `Connected: ${listed(question, services.map(nameOf))}.`,
        `已连接：${listed(question, services.map(nameOf))}。`,
      )
    : say(question, "No account is connected yet.", "目前没有连接任何账号。");
  const can =
    wish && !missing.some((service) => services.includes(service))
      ? say(question, `I can’t ${wish} here. ${why.join("")}`, `我在这里无法${wish}。${why.join("")}`)
      : "";
  return [
    {
      say: `${can}${list} ${say(question, "More can be added under Settings, Connections.", "可以在“设置”的“连接”里添加。")}`,
    },
  ];
};

const AGENTS = /\b(?:agents?|assistants?|skills?)\b|智能体|技能/;

const agents: Skill = (question: Question): Step[] | undefined => {
  const { asked, device, agentId } = question;
  if (!AGENTS.test(asked)) return undefined;
  if (/skill|技能/.test(asked)) {
    const own = skillsOf(device).filter(({ enabled_profile_refs: of, missing }) => of.includes(agentId) && !missing);
    const rows = own.map(({ display_name, description }) => `- **${display_name}**: ${description}`);
    return [
      {
        say: rows.length
          ? rows.join("\n")
          : say(question, "I have no skills beside the usual ones.", "目前没有额外的技能。"),
      },
    ];
  }
  const all = device.chat.agents.filter(({ hidden }) => !hidden).map(({ name }) => name);
  return [
    {
      say: say(
        question,
        `${all.length === 1 ? "One agent lives" : `${all.length} agents live`} on this device: ${listed(question, all)}.`,
        `这台设备上有 ${all.length} 个智能体：${listed(question, all)}。`,
      ),
    },
  ];
};

const OWNER =
  /\b(?:about me|know me|remember|who am i|my name|live here|our (?:house|flat|home|family))\b|关于我|记得|记住|我是谁|我叫什么|了解我/;

/** What the agents have written down about their owner and the home. */
const memories: Skill = (question: Question): Step[] | undefined => {
  const { asked, device, words, agentId } = question;
  const homes = agentHomesOf(device);
  const ids = [agentId, ...device.chat.agents.filter(({ hidden }) => !hidden).map(({ id }) => id)];
  const sections: Section[] = [...new Set(ids)].flatMap((id) => {
    const { user, memory } = homes.of(id).profile;
    return [...user, ...memory];
  });
  const about = words.filter((word) => !/^(?:remember|name|记得|记住|名字)$/.test(word));
  const shares = sections.map(({ title = "", body = "" }) => shareOf(about, `${title} ${body}`));
  const best = Math.max(0, ...shares);
  const least = about.length > 3 ? 0.8 : 1;
  // Asked about the owner, the nearest note is better than all of them.
  const enough = OWNER.test(asked) && best > 0 ? Math.min(best, least) : least;
  const tells = ({ title = "", body = "" }: Section) => {
    // Of several lines those count that name it.
    const lines = body.split("\n");
    const named = lines.filter((line) => shareOf(about, line) > 0);
    return tellsWhen(question, named.length && lines.length > 1 ? named.join(" ") : `${title} ${body}`);
  };
  const fitting = sections.filter((section, at) => (shares[at] ?? 0) >= enough && tells(section));
  if (!OWNER.test(asked) && !fitting.length) return undefined;
  const shown = fitting.length ? fitting.slice(0, 3) : homes.of(agentId).profile.user;
  const look = looked("read_memory", {}, say(question, `${shown.length} notes`, `${shown.length} 条记录`));
  if (!shown.length)
    return [
      look,
      { say: say(question, "I haven’t written anything down about you yet.", "我还没有记下关于你的内容。") },
    ];
  return [
    look,
    {
      say: shown
        .map(({ title, body }) => `${title ? say(question, `**${title}:** `, `**${title}：**`) : ""}${body ?? ""}`)
        .join("\n\n"),
    },
  ];
};

const CLOCK =
  /\b(?:what time is it|how late is it|(?:what|which) (?:day|date) is (?:it|today)|what(?:['’]s| is) (?:the (?:time|date)|today['’]s date)(?! (?:of|for|when)))\b|^(?:请问)?(?:现在|今天)?是?(?:几点|几号|星期几|周几|什么日期)[钟了]*[？?]?$/;

/** The time zone of the city that is asked for; undefined for a place that isn't known here. */
function zoneOf({ asked, device }: Question): string | undefined {
  const place = /\bin (?!the\b)(\p{L}[\p{L} ]*)/u.exec(asked)?.[1];
  const cityOf = (zone: string) => (zone.split("/").at(-1) ?? zone).replaceAll("_", " ").toLowerCase();
  return place ? Intl.supportedValuesOf("timeZone").find((zone) => place.startsWith(cityOf(zone))) : timezoneOf(device);
}

const clock: Skill = (question: Question): Step[] | undefined => {
  const timeZone = CLOCK.test(question.asked) ? zoneOf(question) : undefined;
  if (!timeZone) return undefined;
  const told = new Intl.DateTimeFormat(localeOf(question), { timeZone, dateStyle: "full", timeStyle: "short" }).format(
    question.now,
  );
  return [{ say: say(question, `It is ${told}.`, `现在是${told}。`) }];
};

const BACKUP = /\bback(?:ed)?[- ]?ups?\b|\bsnapshots?\b|\brestore\b|备份|快照|恢复/;

/** Folders as they were. */
export const backupSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { asked, device } = question;
  if (!BACKUP.test(asked)) return undefined;
  const all = await snapshotsOf(device).all();
  const where = say(
    question,
    "You can look through them and restore files under Settings, Devices.",
    "在“设置”的“设备”里可以查看和恢复。",
  );
  const look = looked("list_snapshots", {}, say(question, `${all.length} snapshots`, `${all.length} 个快照`));
  const [last] = all;
  if (!last) return [look, { say: say(question, "There is no snapshot of your folders yet.", "还没有文件夹快照。") }];
  const at = momentOf(question, last.taken_at * 1000);
  return [
    look,
    {
      say: say(
        question,
        `The device keeps snapshots of your folders; the last one is from ${at}. They’re on the device itself, so they don’t replace a backup elsewhere. ${where}`,
        `设备会保存文件夹快照，最近一次是${at}。快照存放在设备上，不是另一份异地备份。${where}`,
      ),
    },
  ];
};

const NEWS =
  /\bwhat(?:['’]s| is) new\b|\banything new\b|^(?:is there )?any news[\s?!.]*$|\bwhat did i miss\b|^(?:what|anything) happened(?: (?:here|yesterday|today|last night|this week|last week))*[\s?]*$|^what did (?:i|we) do\b|有什么新|有新消息|^(?:家里|昨天|昨晚|今天|上周|最近)*发生了?什么/;

/** The latest of everything, or of the time that is asked for. */
const latest: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { asked, device } = question;
  if (!NEWS.test(asked)) return undefined;
  const span = spanOf(question);
  const isMeant = (at: number) => !span || (at >= span.from && at < span.to);
  const run = schedulesOf(device)
    .runs.toSorted((a, b) => b.finished_at - a.finished_at)
    .find(({ status, finished_at }) => status === "success" && isMeant(finished_at));
  const meetings = meetingsOf(device);
  const meeting = meetings.list().find(({ created_at }) => isMeant(Date.parse(created_at)));
  const file = (await newest(device, 20)).find(
    ({ path, mtime }) => !device.files.drawn?.find(path) && isMeant(mtime * 1000),
  );
  const rows = [
    ...(run ? [`- **${run.job_name}**, ${momentOf(question, run.finished_at)}: ${run.summary}`] : []),
    ...(meeting
      ? [
          `- ${say(question, "The last meeting", "最近的会议")}: **${meetings.titleOf(meeting) || say(question, "without a title", "未命名")}**, ${momentOf(question, meeting.created_at)}`,
        ]
      : []),
    ...(file
      ? [
          `- ${say(question, "The last file", "最近的文件")}: **${file.filename}**, ${momentOf(question, file.mtime * 1000)}`,
        ]
      : []),
  ];
  return [
    {
      say: rows.length
        ? rows.join("\n")
        : say(question, "I know of nothing that happened here then.", "没有查到那段时间的内容。"),
    },
  ];
};

/** "Make the app larger" is about one that is there. */
const WISH =
  /^(?!(?:do|does|did|should|why|which|is|are)\b).*\b(?:make|build|create|need|want|wish for)\b(?!.{0,30}\b(?:the|this|that|my|our|your)\b.{0,30}\bapp\b).{0,30}\bapp\b|^(?:make|build|create)(?: me| us)? .{0,40}\b(?:to-do list|shopping list|tracker|planner|calculator|timer|game|quiz)\b|做(?:一?个|款).*(?:应用|程序)/;

/** An app is made wherever it is wished for. */
export const appWish: Skill = ({ asked, text, device, session }: Question): Step[] | undefined =>
  session && WISH.test(asked) ? creation(device, session, text) : undefined;

export const homeSkills: readonly Skill[] = [clock, latest, deviceFacts, apps, connections, agents, memories];
