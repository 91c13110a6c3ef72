import { randomUUID } from "node:crypto";
import { isRecord } from "#shared/readers.ts";
import type { ChatSession } from "../chat/state.ts";
import type { Device } from "../device.ts";
import type { Step } from "../scenario/steps.ts";
import { appsOf, findApp, newApp, type SimulatedApp, type SimulatedDraft } from "./apps.ts";
import { isChineseText } from "../answers/question.ts";
import { FIELDS, hasOwnPage } from "./serve-app.ts";
import { currentVersion, publish } from "./versions.ts";

const SMALL = new Set(
  [
    "a an the for that with and of to in on my our please make build create i need want us me app",
    "ein eine einen für mit und von der die das den mein meine unser unsere unseren bitte mach baue erstelle ich uns mir",
    "un une le la les pour avec et de du des mon ma mes notre nos fais crée nous moi una el los las para con y nuestra",
    "nuestro mi haz crea il lo gli per e di del della mio mia nostra nostro",
  ].flatMap((words) => words.split(" ")),
);
const LONGEST_NAME = 3;
/** Say what kind of thing it is, and nothing about what it is for. */
const KINDS = new Set("list tracker tool page diary log table overview planner calendar".split(" "));
const CLAUSE = /[:;!?]|\b(?:that|which|with|for|to(?!-)|so|where|when|who|whom|what)\b/i;
const wordsIn = (text: string) =>
  (text.match(/\p{L}+(?:-\p{L}+)*/gu) ?? []).filter((word) => !SMALL.has(word.toLowerCase()));

/** What the app is to be called: the first words that say anything. */
function titleOf(text: string): string {
  if (isChineseText(text)) {
    const wish = text
      .replace(/^(?:请|帮我|给我|我想要?|我需要)*(?:做|建|创建|制作|写)?(?:一?个|一款)?/, "")
      .replace(/(?:的)?(?:小?应用|小?程序|工具).*$|[，。！,.!].*$/g, "");
    return wish.replace(/^(?:能|可以|用来|用于)+/, "").slice(0, 12) || "新应用";
  }
  const [what = "", ...rest] = text.split(CLAUSE);
  const words = wordsIn(what).slice(0, LONGEST_NAME);
  const [only = ""] = words;
  const [purpose] = wordsIn(rest.join(" ")).filter(
    (word) => !/^(?:can|may|could|should|is|are|we|each|every|everybody)$/i.test(word),
  );
  const isVague = words.length === 0 || (words.length === 1 && KINDS.has(only.toLowerCase()));
  const title = (isVague && purpose ? [purpose, ...words] : words).join(" ").toLowerCase() || "new app";
  return title.charAt(0).toUpperCase() + title.slice(1);
}

/** What each entry of the app is to have, where the wish lists it. */
function fieldsIn(text: string): string[] {
  const listed = /(?:\bwith|包含|包括)\s*(?:fields? for|columns? for)?\s*([^.。!！]+)/i.exec(text)?.[1] ?? "";
  const items = listed
    .split(/\s*(?:,|、|，|\band\b|和)\s*/i)
    .map((item) => item.replace(/^(?:an?|the|its|their)\s+/i, "").trim())
    .filter(Boolean);
  const areFields = items.length > 1 && items.length <= 6 && items.every((item) => item.split(" ").length <= 2);
  return areFields ? items : [isChineseText(text) ? "内容" : "What"];
}

function slugOf(device: Device, title: string): string {
  const plain = title
    .toLowerCase()
    .replace(/[^a-z]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 24);
  const base = plain.length < 3 ? "new-app" : plain;
  const taken = new Set(appsOf(device).list.map(({ name }) => name));
  let slug = base;
  for (let next = 2; taken.has(slug); next++) slug = `${base}-${next}`;
  return slug;
}

/** The steps of a message that was written beside or for an app; undefined for any other. */
export function appSteps(device: Device, session: ChatSession, text: string, context: unknown): Step[] | undefined {
  const entries = Array.isArray(context) ? context.filter(isRecord) : [];
  const beside = entries.find(({ kind }) => kind === "app_sidebar")?.["ref"];
  const app = isRecord(beside) ? findApp(device, String(beside["app_name"])) : undefined;
  if (app && isRecord(beside)) return besideApp(device, app, text, beside["element"]);
  return entries.some(({ kind }) => kind === "app_creation") ? creation(device, session, text) : undefined;
}

const QUESTION = /[?？]\s*$|^(?:what|why|how|when|which|who|where|does|is|are|can)\b/i;
const INTRODUCTION = /introduce|介绍/i;
const RECHECK = /still missing|connections? again|还缺/i;
const COLOURS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:red|orange|green|blue|purple|teal|black|pink|brown|gr[ae]y)\b/i, ""],
  [/\byellow\b|黄色?/i, "goldenrod"],
  [/红色?/, "crimson"],
  [/橙色?/, "orange"],
  [/绿色?/, "green"],
  [/蓝色?/, "blue"],
  [/紫色?/, "purple"],
  [/黑色?/, "black"],
];
const colourIn = (text: string): string | undefined => {
  const found = COLOURS.find(([pattern]) => pattern.test(text));
  return found && (found[1] || found[0].exec(text)?.[0].toLowerCase());
};

/** The app's own agent: it answers a question, and anything else is a wish that changes the app. */
function besideApp(device: Device, app: SimulatedApp, text: string, element: unknown): Step[] {
  const what = isRecord(element) && typeof element["text"] === "string" ? ` “${element["text"]}”` : "";
  if (INTRODUCTION.test(text))
    return [
      { say: `${app.display_name} is there. It works best with your errands and the family's chat.` },
      { card: { kind: "connector.connect", v: 2, payload: { providers: ["todoist"] } } },
    ];
  if (RECHECK.test(text)) return [{ say: "One connection is missing now. I have put its card here." }];
  if (isChineseText(text) && QUESTION.test(text)) return [{ say: "这不需要修改应用，直接在页面上就能看到。" }];
  if (QUESTION.test(text)) return [{ say: `Nothing has to be changed for that${what && `:${what} says it`}.` }];
  return change(device, app, text);
}

/** The first message makes the app, and later ones change it. */
export function creation(device: Device, session: ChatSession, text: string): Step[] {
  const apps = appsOf(device);
  const made = apps.list.find(({ made_in }) => made_in === session.view.id);
  if (made) return change(device, made, text);
  const title = titleOf(text);
  // Of an earlier try that was cut short nothing is left but its draft.
  apps.drafts = apps.drafts.filter(({ session_id }) => session_id !== session.view.id);
  const draft: SimulatedDraft = {
    id: randomUUID(),
    name: "",
    display_name: title,
    description: text.slice(0, 200),
    icon_emoji: "✨",
    state: "draft",
    stage: "build",
    agent_id: session.view.agent_id,
    session_id: session.view.id,
    updated_at: new Date(device.world.now()).toISOString(),
  };
  const app = newApp(device, slugOf(device, title), {
    display_name: title,
    description: text.slice(0, 200),
    icon_emoji: "✨",
    made_in: session.view.id,
  });
  return [
    { act: () => void apps.drafts.unshift(draft) },
    { think: "What has to be on the first page, and what can wait." },
    {
      tool: "write_file",
      args: { path: "index.html" },
      takes: 1500,
      result: "2140 bytes written",
      label: "Write file",
    },
    device.pace === 0 ? { hold: "building an app" } : { wait: 2500 },
    {
      act: () => {
        apps.drafts = apps.drafts.filter((one) => one !== draft);
        apps.list.unshift(app);
        currentVersion(device, app).files = new Map(currentVersion(device, app).files).set(
          FIELDS,
          JSON.stringify(fieldsIn(text)),
        );
      },
    },
    {
      say: isChineseText(text)
        ? `${title}做好了，可以在里面记录内容。颜色、名称、字号和记录的项目都可以改，直接告诉我。`
        : `${title} is ready. It keeps what you enter. Tell me what should be different: its colour, its name, the size of its text, or what an entry has.`,
    },
    published(app),
  ];
}

type Change = { files: Record<string, string>; name?: string };

/** What a wish changes, as far as that can be understood without a language model. */
function changeOf(device: Device, app: SimulatedApp, text: string): Change | undefined {
  const { files } = currentVersion(device, app);
  const css = files.get("src/style.css") ?? "";
  const named =
    /(?:\b(?:call|rename|name) (?:it|this|the app)(?: to| into)?|改名[为成]|名字改[为成])\s*[“"'「]?([^”"'」.。]{1,40})/i
      .exec(text)?.[1]
      ?.trim();
  if (named) return { files: {}, name: named };
  const colour = colourIn(text);
  if (colour)
    return { files: { "src/style.css": `${css.replace(/^h1 \{ color:.*\n/m, "")}h1 { color: ${colour}; }\n` } };
  const size = /\b(?:larger|bigger|huge)\b|大一点|更大|放大/i.test(text)
    ? 1.25
    : /\bsmaller\b|小一点|更小|缩小/i.test(text)
      ? 0.85
      : undefined;
  if (size) return { files: { "src/style.css": `${css.replace(/^main \{ zoom:.*\n/m, "")}main { zoom: ${size}; }\n` } };
  const field =
    /\badd (?:an? |the )?(?:(?:field|column|place|line|box)s? (?:for |called |named )?(?:the |an? )?)?([\p{L} -]{2,30})|(?:加上?|添加|增加)(?:一?个|一列|一栏)?([\p{Script=Han}]{1,10}?)(?:字段|栏|列|项)?$/iu.exec(
      text,
    );
  const added = (field?.[1] ?? field?.[2])?.trim();
  if (!added || hasOwnPage(app.name)) return undefined;
  const fields = JSON.parse(files.get(FIELDS) ?? '["What"]') as string[];
  return { files: { [FIELDS]: JSON.stringify([...fields, added.charAt(0).toUpperCase() + added.slice(1)]) } };
}

function change(device: Device, app: SimulatedApp, text: string): Step[] {
  const isChinese = isChineseText(text);
  const wanted = changeOf(device, app, text);
  if (!wanted) {
    return [
      {
        say: isChinese
          ? "这个我在模拟环境里改不了，应用没有变化。可以试试："
          : "I can’t change that in this simulated home, so the app stays as it is. Here’s what I can do:",
      },
      {
        show: {
          suggestions: isChinese
            ? ["把标题改成绿色", "字大一点", "添加日期"]
            : ["Make the titles green", "Make the text larger", "Add a date"],
        },
      },
    ];
  }
  const [path = "spec.yaml", content = ""] = Object.entries(wanted.files)[0] ?? [];
  const card: Record<string, unknown> = { kind: "content.summary" };
  return [
    {
      tool: "write_file",
      args: { path: path.replace("src/", "") },
      takes: 1200,
      result: `${Math.max(content.length, 40)} bytes written`,
      label: "Write file",
    },
    {
      act: () => {
        if (wanted.name) app.display_name = wanted.name;
        const { version_number } = publish(device, app, wanted.files, text.slice(0, 80));
        const title = isChinese ? `正在运行版本 ${version_number}` : `Version ${version_number} is running`;
        const lines = [isChinese ? "上一个版本保留在“详情”里。" : "The one before is kept under “Details”."];
        card["payload"] = { title, lines, refs: [], results: [] };
      },
    },
    { say: isChinese ? "改好了，新版本正在运行。" : "Done. The new version is running." },
    { card },
  ];
}

const published = ({ name, display_name, created_at, current_version_id }: SimulatedApp): Step => ({
  card: {
    kind: "content.summary",
    payload: {
      title: display_name,
      lines: [],
      refs: [],
      results: [
        {
          type: "app",
          status: "published",
          state: "running",
          name,
          display_name,
          app_instance_id: `${name}@${created_at}`,
          current_version_id,
          revision: 1,
        },
      ],
    },
  },
});
