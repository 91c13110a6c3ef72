import {
  AppWindow,
  AudioLines,
  Bell,
  BookOpen,
  Brain,
  CalendarCheck,
  CalendarDays,
  ChartNoAxesCombined,
  ClipboardCheck,
  Code2,
  ContactRound,
  CookingPot,
  Database,
  FileCode2,
  FileText,
  FolderOpen,
  Globe,
  GraduationCap,
  HeartPulse,
  House,
  Image,
  Languages,
  Lightbulb,
  ListTodo,
  Mail,
  MessagesSquare,
  Network,
  NotebookPen,
  Palette,
  Plane,
  Presentation,
  Puzzle,
  Radio,
  Search,
  Sheet,
  ShieldCheck,
  Sprout,
  Terminal,
  Video,
  Wallet,
  Workflow,
  type LucideIcon,
} from "lucide-react";

/** By these names a skill may ask for its icon. */
export const SKILL_ICONS = {
  AppWindow,
  AudioLines,
  Bell,
  BookOpen,
  Brain,
  CalendarCheck,
  CalendarDays,
  ChartNoAxesCombined,
  ClipboardCheck,
  Code2,
  ContactRound,
  CookingPot,
  Database,
  FileCode2,
  FileText,
  FolderOpen,
  Globe,
  GraduationCap,
  HeartPulse,
  House,
  Image,
  Languages,
  Lightbulb,
  ListTodo,
  Mail,
  MessagesSquare,
  Network,
  NotebookPen,
  Palette,
  Plane,
  Presentation,
  Puzzle,
  Radio,
  Search,
  Sheet,
  ShieldCheck,
  Sprout,
  Terminal,
  Video,
  Wallet,
  Workflow,
} satisfies Record<string, LucideIcon>;
export type SkillIconName = keyof typeof SKILL_ICONS;

const CATEGORY_ICONS: ReadonlyMap<string, SkillIconName> = new Map([
  ["home", "House"],
  ["kitchen", "CookingPot"],
  ["travel", "Plane"],
  ["health", "HeartPulse"],
  ["money", "Wallet"],
  ["garden", "Sprout"],
]);

/** What a skill is about, the first that fits: English words as a whole, Chinese ones anywhere. */
const SEMANTIC_ICONS: readonly [icon: SkillIconName, english: string, chinese: string][] = [
  ["ClipboardCheck", "approval|approvals|approve", "审批|审核"],
  ["CalendarCheck", "attendance|check in|checkin", "考勤|打卡"],
  ["CalendarDays", "calendar|calendars|schedule|scheduling", "日历|日程|排期"],
  ["ContactRound", "contact|contacts|directory|address book", "通讯录|联系人"],
  ["BookOpen", "wiki|knowledge|library", "知识库|百科"],
  ["Database", "base|bitable|database|databases|sql", "多维表格|数据库"],
  ["Sheet", "sheet|sheets|spreadsheet|spreadsheets|excel|xlsx|csv", "电子表格|工作表"],
  ["AudioLines", "minutes|transcript|transcription|transcribe|audio|voice|podcast", "妙记|纪要|转录|语音|录音|音频"],
  ["FileCode2", "markdown|md", ""],
  ["Mail", "mail|email|emails|outlook|gmail", "邮箱|邮件"],
  ["MessagesSquare", "im|chat|messaging|message|messages|slack", "即时通讯|聊天|消息"],
  ["Radio", "event|events|webhook|webhooks", "事件|实时监听"],
  ["FolderOpen", "drive|storage|folder|folders|file management", "云盘|云空间|存储|文件管理"],
  ["NotebookPen", "note|notes|notebook|notion|obsidian", "笔记|便笺"],
  ["Presentation", "slide|slides|presentation|presentations|ppt|pptx", "幻灯片|演示文稿"],
  ["FileText", "doc|docs|docx|document|documents|pdf|writing|writer", "文档|写作|文章"],
  ["ListTodo", "task|tasks|todo|to do|action plan|project", "待办|任务|项目管理"],
  ["Video", "meeting|meetings|conference|video|vc", "视频|会议"],
  ["ShieldCheck", "approval|security|audit|fact check|verify|verification", "安全|事实核查|验证"],
  ["Search", "search|research|browse", "搜索|检索|研究|调研"],
  ["Image", "image|images|photo|photos|picture|pictures|imagegen", "图片|图像|照片|绘图"],
  ["ChartNoAxesCombined", "analytics|analysis|chart|charts|report|reports|data", "数据分析|图表|报表"],
  ["Languages", "translate|translation|language|languages", "翻译|语言"],
  ["Palette", "design|figma|palette", "设计|配色"],
  ["Workflow", "automation|automate|workflow|workflows", "自动化|工作流"],
  ["Bell", "notification|notifications|reminder|reminders", "通知|提醒"],
  ["AppWindow", "app|apps|application|applications", "应用开发|应用搭建"],
  ["Terminal", "terminal|shell|cli|command", "终端|命令行"],
  ["Code2", "code|coding|developer|development|github|gitlab|programming", "编程|代码|开发"],
  ["Network", "organization|organisation|org|department|departments", "组织架构|部门"],
  ["GraduationCap", "learn|learning|education|tutorial|teach|teaching", "学习|教育|教程|教学"],
  ["Brain", "memory|explain|reasoning|think", "记忆|解释|推理"],
  ["Lightbulb", "idea|ideas|brainstorm", "灵感|创意|头脑风暴"],
  ["Globe", "web|website|websites|browser", "网页|网站|浏览器"],
];
const patterns = SEMANTIC_ICONS.map(
  ([icon, english, chinese]) => [icon, new RegExp(`\\b(${english})\\b${chinese && `|${chinese}`}`)] as const,
);

/** Slugs have hyphens for their blanks. */
const matchSemanticIcon = (text = ""): SkillIconName | undefined => {
  const words = text.toLowerCase().replaceAll(/[-_]+/g, " ");
  return patterns.find(([, pattern]) => pattern.test(words))?.[0];
};

const plain = (name: string) => name.replaceAll(/[-_\s]/g, "").toLowerCase();
const byPlainName = new Map((Object.keys(SKILL_ICONS) as SkillIconName[]).map((name) => [plain(name), name]));

export type SkillLook = {
  name: string;
  slug?: string | undefined;
  description?: string | undefined;
  category?: string | undefined;
  icon?: string | undefined;
};

/** The icon that a skill names, or the one that fits its words. */
export function resolveSkillIcon({ name, slug, description, category = "", icon = "" }: SkillLook): SkillIconName {
  return (
    byPlainName.get(plain(icon.replace(/^lucide[-:]/i, ""))) ??
    matchSemanticIcon(slug) ??
    matchSemanticIcon(name) ??
    matchSemanticIcon(description) ??
    CATEGORY_ICONS.get(category.trim().toLowerCase()) ??
    matchSemanticIcon(category) ??
    "Puzzle"
  );
}
