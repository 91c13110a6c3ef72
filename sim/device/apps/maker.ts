import { randomUUID } from "node:crypto";
import { isRecord } from "#shared/readers.ts";
import type { ChatSession } from "../chat/state.ts";
import type { Device } from "../device.ts";
import type { Step } from "../scenario/steps.ts";
import { appsOf, findApp, newApp, type SimulatedApp, type SimulatedDraft } from "./apps.ts";
import { currentVersion, publish } from "./versions.ts";

const SMALL = new Set("a an the for that with and of to in on my our please make build create me us app".split(" "));
const LONGEST_NAME = 3;

/** What the app is to be called: the first words that say anything. */
function titleOf(text: string): string {
  const [what = ""] = text.split(/\b(?:that|which|with|for|to)\b/i);
  const words = (what.match(/\p{L}+/gu) ?? []).filter((word) => !SMALL.has(word.toLowerCase())).slice(0, LONGEST_NAME);
  const title = words.join(" ").toLowerCase() || "new app";
  return title.charAt(0).toUpperCase() + title.slice(1);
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
const COLOUR = /\b(?:red|orange|green|blue|purple|teal|black)\b/i;

/** The app's own agent: it answers a question, and anything else is a wish that changes the app. */
function besideApp(device: Device, app: SimulatedApp, text: string, element: unknown): Step[] {
  const what = isRecord(element) && typeof element["text"] === "string" ? ` “${element["text"]}”` : "";
  if (INTRODUCTION.test(text))
    return [
      { say: `${app.display_name} is there. It works best with your errands and the family's chat.` },
      { card: { kind: "connector.connect", v: 2, payload: { providers: ["todoist"] } } },
    ];
  if (RECHECK.test(text)) return [{ say: "One connection is missing now. I have put its card here." }];
  if (QUESTION.test(text)) return [{ say: `Nothing has to be changed for that${what && `:${what} says it`}.` }];
  return change(device, app, text);
}

/** The first message makes the app, and later ones change it. */
function creation(device: Device, session: ChatSession, text: string): Step[] {
  const apps = appsOf(device);
  const made = apps.list.find(({ made_in }) => made_in === session.view.id);
  if (made) return change(device, made, text);
  const title = titleOf(text);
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
      },
    },
    { say: `${title} is ready. Tell me what should be different.` },
    published(app),
  ];
}

function change(device: Device, app: SimulatedApp, text: string): Step[] {
  const colour = COLOUR.exec(text)?.[0].toLowerCase() ?? "teal";
  const before = currentVersion(device, app).files.get("src/style.css") ?? "";
  const css = `${before.replace(/^h1 \{ color:.*\n/m, "")}h1 { color: ${colour}; }\n`;
  const card: Record<string, unknown> = { kind: "content.summary" };
  return [
    { tool: "write_file", args: { path: "style.css" }, takes: 1200, result: "804 bytes written", label: "Write file" },
    {
      act: () => {
        const { version_number } = publish(device, app, { "src/style.css": css }, text.slice(0, 80));
        const lines = ["The one before is kept under “Details”."];
        card["payload"] = { title: `Version ${version_number} is running`, lines, refs: [], results: [] };
      },
    },
    { say: "Done. The new version is running." },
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
