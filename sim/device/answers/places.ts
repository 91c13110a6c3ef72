import { type Question, say } from "./question.ts";

/** Where something stands in the application, in the words of its own pages. */
const PLACES: readonly (readonly [about: RegExp, english: string, chinese: string])[] = [
  [
    /dark mode|light mode|theme|bright|colou?rs?\b|language|shortcut|深色|暗色|主题|语言|快捷键/,
    "Settings, General",
    "“设置”的“应用”",
  ],
  [
    /on my phone|from my phone|mobile|telegram|whatsapp|slack|discord|messenger|手机|微信|飞书|钉钉/,
    "Settings, Messengers",
    "“设置”的“聊天软件”",
  ],
  [
    /printer|camera|speaker|\btv\b|television|lamps?|lights?|smart home|打印机|摄像头|音箱|电视|灯|智能家居/,
    "Settings, Connections, “At home”",
    "“设置”的“连接”里的“家中”",
  ],
  [
    /google|gmail|notion|dropbox|github|calendar|e-?mails?|account with|service|obsidian|日历|邮箱|账号连接|服务/,
    "Settings, Connections",
    "“设置”的“连接”",
  ],
  [/my (?:name|picture|password|account)|two-factor|sign-?in|密码|头像|账号/, "Settings, Account", "“设置”的“账号”"],
  [/privacy|private|statistics|隐私/, "Settings, Privacy", "“设置”的“隐私”"],
  [
    /credits?|subscription|plan\b|pay|\bmy bills\b|invoice|积分|订阅|套餐|账单|发票/,
    "Settings, Credits",
    "“设置”的“积分”",
  ],
  [/firmware|restart|update|storage|snapshot|back ?up|固件|重启|更新|存储|备份/, "Settings, Devices", "“设置”的“设备”"],
  [/record|meeting|transcri|录音|会议/, "“Meetings”", "“会议”"],
  [/schedul|reminder|routine|task|定时|提醒|任务/, "“Schedules”", "“定时任务”"],
  [/upload|files?\b|folders?|上传|文件/, "“Files”", "“文件”"],
  [/photos?|pictures?|albums?|照片|相册/, "“Photos”", "“照片”"],
  [/\b(?:chats?|conversations?)\b|对话/, "“⋯” beside the chat in the list", "列表中对话旁的“⋯”"],
  [/\bapps?\b|应用/, "“Apps”", "“应用”"],
  [/support|complain|bug|problem|客服|反馈|问题/, "Settings, Help", "“设置”的“帮助”"],
];

export const placeFor = ({ asked }: Question) => PLACES.find(([about]) => about.test(asked));

/** Where people do themselves what no agent can do here. */
export function placeOfOrder(question: Question): string {
  const place =
    /\b(?:cancel|stop|pause|delete|change|(?:dark|light) mode)\b|取消|停止|暂停|删除/.test(question.asked) &&
    placeFor(question);
  return place ? say(question, ` You can do it under ${place[1]}.`, `你可以在${place[2]}里操作。`) : "";
}
